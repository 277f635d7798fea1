import {
  Component,
  Input,
  type OnChanges,
  type OnDestroy,
  type OnInit,
  type SimpleChanges,
  inject,
} from '@angular/core';
import { FormControl } from '@angular/forms';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';

import { AddonModAssignProvider } from '../../providers/assign';
import {
  AddonModAssignFeedbackDelegate,
  type AddonModAssignFeedbackPluginData,
} from '../../providers/feedback-delegate';
import { AddonModAssignOfflineProvider } from '../../providers/offline';
import { COMMENTS_EDITOR_FIELD, COMMENTS_FIELD } from './fields';
import { COMMENTS_GIVEN_FIELD } from './handler';

/** A grader's comment, to be read or written. */
@Component({
  selector: 'addon-mod-assign-feedback-comments',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule],
  templateUrl: 'comments.html',
  styleUrl: 'comments.scss',
})
export class AddonModAssignFeedbackCommentsComponent
  implements OnChanges, OnInit, OnDestroy, AddonModAssignFeedbackPluginData
{
  @Input() assign!: AddonModAssignFeedbackPluginData['assign'];
  @Input() submission?: AddonModAssignFeedbackPluginData['submission'];
  @Input() plugin!: AddonModAssignFeedbackPluginData['plugin'];
  @Input() userId!: number;
  @Input() configs: Record<string, string> = {};
  @Input() canEdit = false;
  @Input() edit = false;

  readonly component = AddonModAssignProvider.COMPONENT;
  readonly field = COMMENTS_EDITOR_FIELD;
  readonly givenField = COMMENTS_GIVEN_FIELD;
  readonly control = new FormControl('', { nonNullable: true });
  text = '';
  /** What a colleague has written since, so that the user can decide which of the two is to stay. */
  textOnSite = '';
  /** The site has the comment that is shown. */
  isSent = true;
  /** The comment to edit is there. */
  loaded = false;

  private readonly assignments = inject(AddonModAssignProvider);
  protected readonly delegate = inject(AddonModAssignFeedbackDelegate);
  private readonly offline = inject(AddonModAssignOfflineProvider);
  private readonly subscription = this.delegate.draftsChanged.subscribe(() => this.edit || void this.load());

  /** The form has another text, such as what was written in another tab: the user goes on in the same field. */
  ngOnChanges({ plugin }: SimpleChanges): void {
    if (this.edit && plugin && !plugin.firstChange && this.draft !== undefined) {
      this.control.setValue(String(this.draft));
    }
  }

  async ngOnInit(): Promise<void> {
    await this.load();
    this.control.setValue(this.text);
    this.loaded = true;
  }

  ngOnDestroy(): void {
    this.subscription.unsubscribe();
  }

  private get draft(): unknown {
    return this.delegate.getDrafts(this.assign, this.userId)[this.plugin.type]?.[COMMENTS_EDITOR_FIELD];
  }

  /** What was just edited comes before what waits, and that before what the site has. */
  private async load(): Promise<void> {
    const { assign, plugin, userId } = this;
    const waiting = (await this.offline.getGrades(assign.id)).find(({ work }) => work.userid === userId);
    const unsent = this.draft ?? waiting?.work.values.plugindata?.[COMMENTS_FIELD];
    this.isSent = unsent === undefined;
    this.textOnSite = waiting?.isRefused && !this.isSent ? this.assignments.getPluginText(plugin) : '';
    this.text = String(unsent ?? this.assignments.getPluginText(plugin, this.edit));
  }
}
