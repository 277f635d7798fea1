/** Types that the application has a picture for. */
const ICONS = new Set(
  (
    'assign assignment book chat choice data database external-tool feedback file folder forum glossary ims imscp label ' +
    'lesson lti page quiz resource scorm survey url wiki workshop'
  ).split(' '),
);

/** The picture of a type whose owner names an icon of the application, or gives the address of a picture. */
export function namedIcon(icon: string): string {
  return /^[a-z\d-]+$/.test(icon) ? `assets/ionicons/svg/${icon}.svg` : icon;
}

/** The application's own picture of a type. */
export function moduleIcon(modName: string): string {
  return `assets/img/mod/${ICONS.has(modName) ? modName : 'default'}.svg`;
}
