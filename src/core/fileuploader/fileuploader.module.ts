import { type CoreFeature, lazyService } from '@providers/features';
import { CoreFileChooser } from '@providers/file-chooser';

export const CoreFileUploaderModule: CoreFeature = {
  providers: [
    {
      provide: CoreFileChooser,
      useFactory: (): CoreFileChooser => {
        const helper = lazyService(() => import('./providers/helper').then((m) => m.CoreFileUploaderHelperProvider));

        return { chooseFile: async (...options) => (await helper()).chooseFile(...options) };
      },
    },
  ],
};
