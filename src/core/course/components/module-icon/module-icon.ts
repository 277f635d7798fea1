import { Component, Input } from '@angular/core';

/** Types by what they are for. Every other type is for reading and talking. */
const TONES: Record<string, string> = {
  assign: 'due',
  assignment: 'due',
  choice: 'due',
  feedback: 'due',
  quiz: 'due',
  survey: 'due',
  workshop: 'due',
  'external-tool': 'info',
  file: 'info',
  ims: 'info',
  imscp: 'info',
  lti: 'info',
  resource: 'info',
  scorm: 'info',
  url: 'info',
};

const OWN_PICTURE = /^assets\/(?:img\/mod|ionicons\/svg)\/([\w-]+)\.svg$/;

/** The picture of a type of activity. The application's own ones take the colours of the theme. */
@Component({
  selector: 'core-course-module-icon',
  template: `@if (tone) {
      <span
        class="core-course-module-glyph"
        [style.mask-image]="'url(' + src + ')'"
        [attr.role]="label ? 'img' : null"
        [attr.aria-label]="label || null"
        [attr.aria-hidden]="label ? null : 'true'"
      ></span>
    } @else if (src) {
      <img [src]="src" [alt]="label ?? ''" loading="lazy" />
    }`,
  styleUrl: 'module-icon.scss',
  host: { '[class]': "tone ? 'core-tone-' + tone : ''" },
})
export class CoreCourseModuleIconComponent {
  /** Address of the image, as a type's handler gives it. */
  @Input() set src(src: string | undefined) {
    const own = OWN_PICTURE.exec(src ?? '');
    this.address = src;
    this.tone = own ? (TONES[own[1]] ?? 'brand') : undefined;
  }
  get src(): string | undefined {
    return this.address;
  }
  /** What the picture says to those who can't see it; none where a text beside it says the same. */
  @Input() label?: string;

  protected tone?: string;
  private address?: string;
}
