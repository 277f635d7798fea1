import {
  Component,
  type ComponentRef,
  type DoCheck,
  EventEmitter,
  Input,
  type OnChanges,
  type OnDestroy,
  Output,
  ViewChild,
  ViewContainerRef,
  inject,
} from '@angular/core';

import { type Flag, flag } from '@classes/flag';
import { hashText } from '@classes/hash';
import { CoreTranslatePipe } from '@pipes/translate';
import { CoreLoggerProvider } from '@providers/logger';
import { CoreSitesProvider } from '@providers/sites';

import { type CoreCompiledInstance, type CoreCompiledTemplate, CoreCompileProvider } from '../../providers/compile';
import { allowAgain, isHanging, watchScript } from '../../script-guard';

/**
 * Shows a template that arrives while the application runs. Whatever goes wrong in it stays in it: a line stands in its
 * place, and the rest of the screen goes on.
 */
@Component({
  selector: 'core-compile-html',
  imports: [CoreTranslatePipe],
  template: `<ng-container #slot />
    @if (hangingScript) {
      <p class="core-compile-fault" role="status">
        {{ 'core.compile.hanging' | translate }}
        <button type="button" class="core-text-button" (click)="tryAgain()">{{ 'core.tryagain' | translate }}</button>
      </p>
    } @else if (hasFailed) {
      <p class="core-compile-fault" role="status">{{ 'core.compile.failed' | translate }}</p>
    }`,
  styles: `
    .core-compile-fault {
      margin: 0;
      padding: var(--space-4);
      color: var(--ion-color-medium);
    }
  `,
})
export class CoreCompileHtmlComponent implements OnChanges, DoCheck, OnDestroy {
  @ViewChild('slot', { read: ViewContainerRef, static: true }) private container!: ViewContainerRef;

  /** Is code: what users have written belongs into `jsData`, or `core-written` shows it. */
  @Input() text?: string | null;
  /** Runs with the instance as `this` before it is shown. */
  @Input() script?: string | null;
  /** Members of the instance. Changes inside the record reach it too. */
  @Input() jsData?: Record<string, unknown> | null;
  /** The next change of the inputs compiles the same text again. */
  @Input({ transform: flag }) forceCompile: Flag = false;
  /** More components, directives and pipes that the template may use. */
  @Input() extraImports?: readonly unknown[] | null;

  @Output() readonly compiling = new EventEmitter<boolean>();
  @Output() readonly created = new EventEmitter<CoreCompiledInstance>();
  /** Emits what went wrong, also long after the template was shown. */
  @Output() readonly failed = new EventEmitter<unknown>();

  hasFailed = false;
  /** Has stopped the application before, so it waits for the user to try it again. */
  protected hangingScript = '';

  private readonly compiler = inject(CoreCompileProvider);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreCompileHtmlComponent');
  private readonly sites = inject(CoreSitesProvider);
  private component?: ComponentRef<CoreCompiledInstance>;
  private compiledText?: string;
  private endWatch?: () => void;
  /** Grows with every text, so that an older one that took longer doesn't replace a newer one. */
  private compilation = 0;
  private given: Record<string, unknown> = {};

  get componentInstance(): CoreCompiledInstance | undefined {
    return this.component?.instance;
  }

  ngOnChanges(): void {
    if (this.text && (this.text !== this.compiledText || this.forceCompile)) {
      this.compiledText = this.text;
      void this.compile(this.text);
    }
  }

  ngDoCheck(): void {
    this.attempt((component) => {
      this.handOver(component.instance);
      component.changeDetectorRef.detectChanges();
    });
  }

  ngOnDestroy(): void {
    this.compilation++;
    this.remove();
  }

  /** Calls a function that the template's script has defined. Nothing when there is none or it fails. */
  callFunction(name: string, params: unknown[] = []): unknown {
    return this.attempt(({ instance }) => {
      const operation = instance[name];

      return typeof operation === 'function' ? operation.apply(instance, params) : undefined;
    });
  }

  private async compile(text: string): Promise<void> {
    const compilation = ++this.compilation;
    const { script, extraImports } = this;
    // The host is being checked, and what it learns now would not show.
    await Promise.resolve();
    this.compiling.emit(true);

    try {
      if (script && !this.compiler.trustsCodeOf(this.sites.getCurrentSite()?.getURL())) {
        throw new Error('The code of a site without encryption does not run');
      }
      const scriptId = script ? await hashText(script) : '';
      const isStopped = !!scriptId && (await isHanging(scriptId));
      const compiled = await this.compiler.compile(text, script ?? '', extraImports ?? []);
      if (compilation === this.compilation) {
        this.hangingScript = isStopped ? scriptId : '';
        if (this.hangingScript) {
          throw new Error('The script has stopped the application before');
        }
        this.show(compiled, scriptId);
      }
    } catch (error) {
      if (compilation === this.compilation) {
        this.fail(error);
      }
    } finally {
      if (compilation === this.compilation) {
        this.compiling.emit(false);
      }
    }
  }

  protected async tryAgain(): Promise<void> {
    await allowAgain(this.hangingScript);
    void this.compile(this.text!);
  }

  private show(compiled: CoreCompiledTemplate, scriptId: string): void {
    this.remove();
    this.hasFailed = false;

    const component = this.compiler.create(compiled, this.container);
    // A fault in it would end the check of the whole screen.
    component.changeDetectorRef.detach();
    this.given = {};
    this.handOver(component.instance);
    this.endWatch = scriptId ? watchScript(scriptId) : undefined;
    compiled.script?.call(component.instance);
    // What fails at once was never there for the host.
    component.changeDetectorRef.detectChanges();
    this.component = component;
    this.created.emit(component.instance);
  }

  /** Gives the instance the data that is new or has changed. */
  private handOver(instance: CoreCompiledInstance): void {
    for (const [name, value] of Object.entries(this.jsData ?? {})) {
      if (!(name in this.given) || !Object.is(this.given[name], value)) {
        instance[name] = this.given[name] = value;
      }
    }
  }

  private attempt<T>(work: (component: ComponentRef<CoreCompiledInstance>) => T): T | undefined {
    try {
      return this.component && work(this.component);
    } catch (error) {
      this.fail(error);

      return undefined;
    }
  }

  private fail(error: unknown): void {
    this.logger.error('The template failed', error);
    this.remove();
    this.hasFailed = true;
    // The host may be in the middle of a check.
    void Promise.resolve().then(() => this.failed.emit(error));
  }

  private remove(): void {
    this.component = undefined;
    this.endWatch?.();
    this.endWatch = undefined;
    try {
      this.container.clear();
    } catch (error) {
      this.logger.error('The template could not be removed properly', error);
    }
  }
}
