import angular from 'angular-eslint';
import tseslint from 'typescript-eslint';

/**
 * What these files do with the time concerns the device alone: its own files, notifications and background, and the
 * clock of a site itself. Everywhere else the site's clock counts.
 */
const OF_THE_DEVICE = [
  'src/classes/site-clock.ts',
  'src/core/emulator/providers/local-notifications.ts',
  'src/core/login/providers/launch.ts',
  'src/core/sharedfiles/providers/sharedfiles.ts',
  'src/platform/**',
  'src/providers/cron.ts',
  'src/providers/drafts.ts',
  'src/providers/ended-logins.ts',
  'src/providers/filepool/single-download.ts',
  'src/providers/filepool/wanted-files.ts',
  'src/providers/local-notifications.ts',
  'src/providers/packages/frames.ts',
  'src/providers/utils/time.ts',
  'src/providers/ws.ts',
];
const DEVICE_CLOCK =
  'The device may be wrong about the time. Ask CoreTimeUtilsProvider, or measure with performance.now().';

/** These files compare or count words, or deal with what the user has typed. */
const NOT_FOR_READERS = [
  'src/addon/calendar/pages/event/event.ts',
  'src/addon/mod/assign/classes/words.ts',
  'src/addon/mod/chat/pages/chat/chat.ts',
  'src/addon/mod/data/providers/sync.ts',
  'src/addon/mod/glossary/providers/glossary.ts',
  'src/addon/mod/lesson/providers/sync.ts',
  'src/addon/mod/wiki/providers/wiki.ts',
  'src/components/offline-item/offline-item.ts',
  'src/core/courses/providers/helper.ts',
  'src/core/login/pages/email-signup/email-signup.ts',
  'src/pipes/no-tags.ts',
  'src/providers/filter/filter.ts',
  'src/providers/utils/*.ts',
];
const PLAIN = 'For people to read, say a text of a site with CoreFilterProvider.plain or the pipe corePlain.';

export default tseslint.config(
  { ignores: ['dist', '.cache', 'node_modules', '**/*.worker.ts'] },
  {
    files: ['src/**/*.ts'],
    extends: [tseslint.configs.base],
    plugins: { '@angular-eslint': angular.tsPlugin },
    processor: angular.processInlineTemplates,
    languageOptions: { parserOptions: { projectService: true } },
    rules: {
      '@typescript-eslint/no-floating-promises': 'error',
      '@typescript-eslint/consistent-type-imports': ['error', { fixStyle: 'inline-type-imports' }],
      '@angular-eslint/no-empty-lifecycle-method': 'error',
      '@angular-eslint/contextual-lifecycle': 'error',
    },
  },
  {
    files: ['src/**/*.ts'],
    ignores: [
      ...OF_THE_DEVICE,
      'src/gallery/**',
      'src/testing/**',
      'src/**/*.test.ts',
      'src/**/e2e/**',
      'src/**/practice/**',
      'src/**/practice.ts',
    ],
    rules: {
      'no-restricted-syntax': [
        'error',
        { selector: "CallExpression[callee.object.name='Date'][callee.property.name='now']", message: DEVICE_CLOCK },
        { selector: "NewExpression[callee.name='Date'][arguments.length=0]", message: DEVICE_CLOCK },
        { selector: "CallExpression[callee.name='dayjs'][arguments.length=0]", message: DEVICE_CLOCK },
      ],
    },
  },
  {
    files: ['src/**/*.ts'],
    ignores: [...NOT_FOR_READERS, 'src/**/*.test.ts', 'src/**/practice/**', 'src/**/practice.ts'],
    rules: {
      'no-restricted-imports': [
        'error',
        {
          patterns: [{ group: ['**/utils/html'], importNames: ['stripTags', 'toPlainText'], message: PLAIN }],
        },
      ],
      'no-restricted-properties': ['error', { property: 'cleanTags', message: PLAIN }],
    },
  },
  {
    files: ['src/**/*.html'],
    extends: [...angular.configs.templateRecommended, ...angular.configs.templateAccessibility],
    rules: {
      // The screen framework's elements bring their own keyboard and focus behaviour.
      '@angular-eslint/template/click-events-have-key-events': 'off',
      '@angular-eslint/template/interactive-supports-focus': 'off',
      '@angular-eslint/template/label-has-associated-control': 'off',
    },
  },
);
