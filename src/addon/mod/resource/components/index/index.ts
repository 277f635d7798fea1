/*
 * Loads a resource together with the way to show it, and hands both to the template as plain
 * fields. `content` fetches the record first and then asks the helper for a view of it; each
 * result goes through `show`, which sets the mode, the address, the text and the description. The
 * fields therefore change together, and `open` relies on the value that `content` holds. A record
 * without a file has no view, which leaves `mode` undefined.
 */
import { Component, inject } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreHeldPackage } from '@core/course/classes/held-package';
import { CoreCourseResourceIndexBaseComponent } from '@core/course/classes/resource-index';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CoreFillDirective } from '@directives/fill';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import type { CorePackageOnSite } from '@providers/packages/store';

import { AddonModResourceHelperProvider, type AddonModResourceView } from '../../providers/helper';
import { AddonModResourceProvider, type AddonModResourceWithFile } from '../../providers/resource';

interface Resource {
  record: AddonModResourceWithFile;
  view?: AddonModResourceView;
}

/** A file, shown in place where that can be done. */
@Component({
  selector: 'addon-mod-resource-index',
  imports: [CoreComponentsModule, CoreCourseComponentsModule, CoreDirectivesModule, CoreFillDirective, CorePipesModule],
  templateUrl: 'index.html',
})
export class AddonModResourceIndexComponent extends CoreCourseResourceIndexBaseComponent<AddonModResourceWithFile> {
  readonly component = AddonModResourceProvider.COMPONENT;

  mode?: AddonModResourceView['mode'];
  src = '';
  package: Partial<CorePackageOnSite> = {};
  contentText = '';
  displayDescription = false;

  private readonly helper = inject(AddonModResourceHelperProvider);
  private readonly held = new CoreHeldPackage();
  private timemodified?: number;
  private readonly resources = inject(AddonModResourceProvider);

  readonly content = new CoreLoader<Resource>({
    fetch: async ({ siteId, preSets }) => {
      const record = await this.resources.getResource(this.module.id, this.courseId, siteId, preSets);

      // The callback for a late answer is handed on only while `loaded` is not set; after that the
      // helper gets none.
      return { record, view: await this.helper.getView(record, siteId, this.loaded ? undefined : preSets.onNewer) };
    },
    invalidate: (siteId) => this.resources.invalidateResource(this.module.id, siteId),
    onShown: (resource) => this.show(resource),
    errorMessage: 'addon.mod_resource.errorload',
  });

  async open(): Promise<void> {
    try {
      // Needs a loaded value whose record has a file, so it may be offered only after `show` has
      // run for such a record.
      await this.helper.open(this.module.id, this.content.value!.record.file!, this.siteId);
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.errordownloading', true);
    }
  }

  private show({ record, view }: Resource): void {
    this.held.show({ siteId: this.siteId, component: this.component, moduleId: this.module.id }, view?.stored);
    this.mode = view?.mode;
    // A document that is open keeps its address while its time stays the same: 100 after 100
    // changes nothing, 160 after 100 sets the new one. Pages in a package carry no time here, so
    // they take the new address on each call. The old time must be compared before it is
    // overwritten below.
    if (!view?.timemodified || view.timemodified !== this.timemodified) {
      this.src = view?.src ?? '';
    }
    this.timemodified = view?.timemodified;
    this.package = view?.onSite ?? {};
    this.contentText = view?.contentText ?? '';
    // The value may be a boolean, a number or absent; the plus turns each into a number first.
    this.displayDescription = !!+(record.displaydescription ?? 0);
    this.description = record.intro || this.description;
    this.dataRetrieved.emit(record);
  }
}
