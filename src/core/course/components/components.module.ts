/** The screen parts of course contents, for the `imports` of a screen. */
export const CoreCourseComponentsModule = [] as const;
