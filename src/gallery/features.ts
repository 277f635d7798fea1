import { AddonModWorkshopModule } from '@addon/mod/workshop/workshop.module';
import { CoreCommentsModule } from '@core/comments/comments.module';
import { CoreEmulatorModule } from '@core/emulator/emulator.module';
import { CoreFileUploaderModule } from '@core/fileuploader/fileuploader.module';
import { CoreFilterModule } from '@core/filter/filter.module';
import { CoreLoginModule } from '@core/login/login.module';
import { CoreMainMenuModule } from '@core/mainmenu/mainmenu.module';
import { CoreRatingModule } from '@core/rating/rating.module';
import { CoreUserModule } from '@core/user/user.module';
import { CoreViewerModule } from '@core/viewer/viewer.module';
import type { CoreFeature } from '@providers/features';

import { GalleryModule } from './gallery.module';

/** Takes the place of the application's own list in the gallery's build: what its pages need, and the gallery. */
export const FEATURES: CoreFeature[] = [
  AddonModWorkshopModule,
  CoreCommentsModule,
  CoreEmulatorModule,
  CoreFileUploaderModule,
  CoreFilterModule,
  CoreLoginModule,
  CoreMainMenuModule,
  CoreRatingModule,
  CoreUserModule,
  CoreViewerModule,
  GalleryModule,
];
