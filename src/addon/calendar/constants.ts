/** When users are reminded unless they choose another time, in minutes before the event. 0 stands for never. */
export const DEFAULT_NOTIFICATION_TIME = 60;
export const COMPONENT = 'AddonCalendar';
