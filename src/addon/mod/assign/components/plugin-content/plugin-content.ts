import { Component, Input } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';

import { AddonModAssignProvider } from '../../providers/assign';
import type { AddonModAssignAssignRecord } from '../../server';

/** The text and the files of a plugin, to be read. */
@Component({
  selector: 'addon-mod-assign-plugin-content',
  imports: [CoreComponentsModule, CoreDirectivesModule],
  templateUrl: 'plugin-content.html',
  styleUrl: '../../assign.scss',
})
export class AddonModAssignPluginContentComponent {
  @Input({ required: true }) assign!: AddonModAssignAssignRecord;
  /** Of the plugin. */
  @Input() name = '';
  /** Site text. */
  @Input() text = '';
  @Input() files: CoreAttachment[] = [];
  /** Ready texts: a line below the name, and something that is wrong with the plugin. */
  @Input() note = '';
  @Input() badge = '';

  protected readonly component = AddonModAssignProvider.COMPONENT;
}
