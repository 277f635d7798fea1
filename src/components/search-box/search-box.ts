import { Component, EventEmitter, Input, type OnInit, Output, numberAttribute } from '@angular/core';
import { FormsModule } from '@angular/forms';

import { type Flag, flag, flagOn } from '@classes/flag';
import { CoreAutoFocusDirective } from '@directives/auto-focus';
import { CoreTranslatePipe } from '@pipes/translate';

import { CoreIconComponent } from '../icon/icon';

/** The search field above a list. The screen does the searching. */
@Component({
  selector: 'core-search-box',
  imports: [CoreAutoFocusDirective, CoreIconComponent, CoreTranslatePipe, FormsModule],
  templateUrl: 'search-box.html',
  styleUrl: 'search-box.scss',
})
export class CoreSearchBoxComponent implements OnInit {
  @Input() searchLabel?: string;
  @Input() placeholder?: string;
  @Input() autocorrect = 'on';
  @Input({ transform: flag }) spellcheck: Flag = true;
  @Input({ transform: flag }) autoFocus: Flag = false;
  /** Fewest characters of a search. */
  @Input({ transform: (value: unknown) => numberAttribute(value, 2) }) lengthCheck = 2;
  @Input({ transform: flagOn }) showClear: Flag = true;
  @Input({ transform: flag }) disabled: Flag = false;
  @Input() initialSearch = '';

  @Output() readonly onSubmit = new EventEmitter<string>();
  @Output() readonly onClear = new EventEmitter<void>();

  protected searchText = '';
  /** The last submitted text. */
  protected searched = '';

  ngOnInit(): void {
    this.searchText = this.initialSearch ?? '';
  }

  get canSubmit(): boolean {
    return !this.disabled && !!this.query && this.query.length >= this.lengthCheck;
  }

  /** Keyboards add a space after a word that they complete. */
  private get query(): string {
    return this.searchText.trim();
  }

  protected submit(event: Event): void {
    event.preventDefault();
    if (this.canSubmit) {
      this.searched = this.query;
      // The keyboard of a phone would cover what is found.
      (document.activeElement as HTMLElement | null)?.blur();
      this.onSubmit.emit(this.searched);
    }
  }

  protected clear(): void {
    this.searchText = '';
    this.searched = '';
    this.onClear.emit();
  }
}
