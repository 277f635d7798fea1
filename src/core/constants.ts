/** Constants that features share. */
export class CoreConstants {
  static readonly SECONDS_MINUTE = 60;
  static readonly SECONDS_HOUR = 3600;
  static readonly SECONDS_DAY = 86400;
  static readonly SECONDS_WEEK = 604800;
  static readonly SECONDS_YEAR = 31536000;

  /** Download statuses of files, packages, modules, sections and courses. An outdated copy can still be used. */
  static readonly NOT_DOWNLOADED = 'notdownloaded';
  static readonly DOWNLOADING = 'downloading';
  static readonly DOWNLOADED = 'downloaded';
  static readonly OUTDATED = 'outdated';
  /** For what can't be downloaded at all. */
  static readonly NOT_DOWNLOADABLE = 'notdownloadable';

  static readonly SETTINGS_FONT_SIZE = 'CoreSettingsFontSize';
  static readonly SETTINGS_COLOR_SCHEME = 'CoreSettingsColorScheme';
  static readonly SETTINGS_RICH_TEXT_EDITOR = 'CoreSettingsRichTextEditor';
  static readonly SETTINGS_DEBUG_DISPLAY = 'CoreSettingsDebugDisplay';
  static readonly SETTINGS_ANALYTICS_ENABLED = 'CoreSettingsAnalyticsEnabled';
  static readonly SETTINGS_NOTIFICATION_SOUND = 'CoreSettingsNotificationSound';
  static readonly SETTINGS_SEND_ON_ENTER = 'CoreSettingsSendOnEnter';
  static readonly SETTINGS_SYNC_ONLY_ON_WIFI = 'CoreSettingsSyncOnlyOnWifi';
}

export type CoreDownloadStatus = 'notdownloaded' | 'downloading' | 'downloaded' | 'outdated' | 'notdownloadable';

/** Whether there is a stored copy that can be used. */
export function hasStoredCopy(status?: CoreDownloadStatus | null): boolean {
  return status === CoreConstants.DOWNLOADED || status === CoreConstants.OUTDATED;
}
