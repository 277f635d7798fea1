import { Component, Input, type OnChanges, type OnInit, type SimpleChanges, inject } from '@angular/core';
import { FormControl } from '@angular/forms';

import { CoreComponentsModule } from '.@components/components.module';
import { CorePipesModule } from '.@pipes/pipes.module';

import { countWords } from '../../classes/words';
import { AddonModAssignPluginContentComponent } from '../../components/plugin-content/plugin-content';
import { AddonModAssignProvider } from '../../providers/assign';
import type { AddonModAssignSubmissionPluginData } from '../../providers/submission-delegate';
import { EDITOR_FIELD } from './fields';
import { AddonModAssignSubmissionOnlineTextHandler } from './handler';

/** The text of a submission, to be read or written. */
@Component({
  selector: 'addon-mod-assign-submission-online-text',
  imports: [AddonModAssignPluginContentComponent, CoreComponentsModule, CorePipesModule],
  templateUrl: 'online-text.html',
  styleUrl: '../../assign.scss',
})
export class AddonModAssignSubmissionOnlineTextComponent
  implements OnChanges, OnInit, AddonModAssignSubmissionPluginData
{
  @Input() assign!: AddonModAssignSubmissionPluginData['assign'];
  @Input() submission?: AddonModAssignSubmissionPluginData['submission'];
  @Input() plugin!: AddonModAssignSubmissionPluginData['plugin'];
  @Input() configs: Record<string, string> = {};
  @Input() edit = false;
  @Input() allowOffline = false;
  @Input() typed?: AddonModAssignSubmissionPluginData['typed'];

  readonly component = AddonModAssignProvider.COMPONENT;
  readonly field = EDITOR_FIELD;
  readonly control = new FormControl('', { nonNullable: true });
  text = '';
  words = 0;
  wordLimitEnabled = false;
  /** The text to edit is there. */
  loaded = false;

  private readonly assignments = inject(AddonModAssignProvider);
  private readonly handler = inject(AddonModAssignSubmissionOnlineTextHandler);

  /** The form has another text, such as what was written in another tab: the user goes on in the same field. */
  ngOnChanges({ plugin }: SimpleChanges): void {
    if (this.edit && plugin && !plugin.firstChange) {
      void this.ngOnInit();
    }
  }

  async ngOnInit(): Promise<void> {
    this.wordLimitEnabled = !!Number(this.configs['wordlimitenabled']);
    if (this.edit) {
      const text = this.typed?.[EDITOR_FIELD] ?? (await this.handler.getTextToEdit(this.assign, this.plugin));
      this.control.setValue(text);
      this.words = countWords(text);
      this.loaded = true;
    } else {
      this.text = this.assignments.getPluginText(this.plugin);
      this.words = countWords(this.text);
    }
  }

  onChange(text: string): void {
    this.words = countWords(text);
  }

  protected get isTooLong(): boolean {
    return this.words > Number(this.configs['wordlimit']);
  }
}
