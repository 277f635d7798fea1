import { type CoreFeature, lazyService } from '@providers/features';

/** Exercises, films and other packages of one kind, which play in the middle of texts. */
export const CoreH5PModule: CoreFeature = {
  pages: {
    CoreH5PPlayerComponent: () => import('./components/h5p-player/h5p-player').then((m) => m.CoreH5PPlayerComponent),
  },
  handlers: {
    CorePluginFileDelegate: () => {
      const h5p = lazyService(() => import('./providers/h5p').then((m) => m.CoreH5PProvider));
      const store = lazyService(() => import('./providers/store').then((m) => m.CoreH5PStore));

      return {
        name: 'CoreH5P',
        handlesFile: ({ fileurl }) => /\.h5p\b/i.test(fileurl ?? ''),
        getFilesInText: async (text, siteId) =>
          /\.h5p\b/i.test(text) ? (await h5p()).getFilesInText(text, siteId) : [],
        fileDownloaded: async (fileUrl, file, siteId) => {
          // Anybody may have uploaded others. They stay what they are: files.
          if (await (await h5p()).isTrusted(fileUrl, siteId)) {
            await (await store()).extractH5PFile(fileUrl, file, siteId);
          }
        },
        fileDeleted: async (fileUrl, siteId) => (await store()).deleteContentByUrl(fileUrl, siteId),
      };
    },
  },
};
