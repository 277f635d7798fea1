import { setAssetPath as setFrameworkAssetPath } from '@ionic/core/components';
import { setAssetPath } from 'ionicons/components';
import { addIcons } from 'ionicons';
import {
  add,
  alertCircle,
  arrowBack,
  checkmarkCircle,
  chevronForward,
  close,
  cloudOfflineOutline,
  cog,
  create,
  ellipsisVertical,
  eye,
  eyeOff,
  globeOutline,
  helpBuoyOutline,
  home,
  homeOutline,
  logOutOutline,
  menu,
  menuOutline,
  search,
  star,
  trash,
} from 'ionicons/icons';

/**
 * Icons that the first screens show are part of the application's code, so that they are there at once. Every other
 * icon is a packaged file of its name; the names that sites use have a file too (see aliases.json and tools/assets.ts).
 */
export function registerIcons(): void {
  const path = new URL('assets/ionicons/', document.baseURI).href;
  // The screen framework brings an icon element of its own, and whichever is defined first draws all icons.
  setAssetPath(path);
  setFrameworkAssetPath(path);
  addIcons({
    add,
    'alert-circle': alertCircle,
    'arrow-back': arrowBack,
    'checkmark-circle': checkmarkCircle,
    'chevron-forward': chevronForward,
    close,
    'cloud-offline-outline': cloudOfflineOutline,
    cog,
    create,
    eye,
    'eye-off': eyeOff,
    'globe-outline': globeOutline,
    globe: globeOutline,
    'fa-star': star,
    'help-buoy': helpBuoyOutline,
    home,
    'home-outline': homeOutline,
    'log-out-outline': logOutOutline,
    'md-create': create,
    menu,
    'menu-outline': menuOutline,
    more: ellipsisVertical,
    search,
    trash,
  });
}
