import { Directive, ElementRef, Input, type OnInit, inject } from '@angular/core';

import { injectPageNav } from './page-nav';

/** Opens the profile of a user. */
@Directive({ selector: '[core-user-link]' })
export class CoreUserLinkDirective implements OnInit {
  @Input() userId?: number | string | null;
  /** Shows the profile as that of a participant of the course. */
  @Input() courseId?: number | string | null;

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly getNav = injectPageNav();

  ngOnInit(): void {
    this.element.addEventListener('click', (event) => {
      if (this.userId && !event.defaultPrevented) {
        event.preventDefault();
        event.stopPropagation();
        void this.getNav()?.push('CoreUserProfilePage', { userId: Number(this.userId), courseId: Number(this.courseId) || undefined });
      }
    });
  }
}
