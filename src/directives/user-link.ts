import { Directive, ElementRef, Input, type OnInit, inject } from '@angular/core';

import { CorePagesProvider } from '@providers/nav/pages';

import { injectPageNav } from './page-nav';

const PROFILE_PAGE = 'CoreUserProfilePage';

/** Opens the profile of a user. Without a page for profiles the element is no link: `canOpen` tells. */
@Directive({ selector: '[core-user-link]', exportAs: 'userLink' })
export class CoreUserLinkDirective implements OnInit {
  @Input() userId?: number | string | null;
  /** Shows the profile as that of a participant of the course. */
  @Input() courseId?: number | string | null;

  readonly canOpen = inject(CorePagesProvider).has(PROFILE_PAGE);

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly getNav = injectPageNav();

  ngOnInit(): void {
    this.element.addEventListener('click', (event) => {
      if (this.canOpen && this.userId && !event.defaultPrevented) {
        event.preventDefault();
        event.stopPropagation();
        void this.getNav()?.pushByName(PROFILE_PAGE, {
          userId: Number(this.userId),
          courseId: Number(this.courseId) || undefined,
        });
      }
    });
  }
}
