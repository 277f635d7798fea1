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
  logOutOutline,
  menu,
  trash,
} from 'ionicons/icons';

/**
 * Icons that the first screens show are part of the application's code, so that they are there at once. Every other
 * icon is a packaged file of its name; older names that templates of sites use have a file too (see aliases.json).
 */
export function registerIcons(): void {
  setAssetPath(new URL('assets/ionicons/', document.baseURI).href);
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
    'help-buoy': helpBuoyOutline,
    'log-out-outline': logOutOutline,
    'md-create': create,
    menu,
    more: ellipsisVertical,
    trash,
  });
}
