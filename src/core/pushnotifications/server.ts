declare module '@classes/server' {
  interface ServerFunctions {
    /** Lists the device among the user's, so that the site pushes notifications to it. */
    core_user_add_device: { params: CorePushDeviceRecord; answer: Record<string, never> };
  }
}

export interface CorePushDeviceRecord {
  /** The application, as the push service knows it. */
  appid: string;
  pushid: string;
  platform: string;
  model: string;
  version: string;
}
