/** A device to which the site pushes notifications. */
export interface AddonMessageOutputAirnotifierDeviceRecord {
  id: number;
  pushid: string;
  model: string;
  /** Whether they are sent to it. */
  enable: boolean | number;
}

declare module '@classes/server' {
  interface ServerFunctions {
    /** Those of the user who calls. */
    core_user_get_devices: {
      params: Record<string, never>;
      answer: { devices: AddonMessageOutputAirnotifierDeviceRecord[] };
    };
    core_user_enable_device: { params: { deviceid: number; enable: boolean }; answer: Record<string, never> };
  }
}
