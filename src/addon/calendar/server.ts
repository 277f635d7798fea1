/** An event of the site's calendar. What the screens add to it stands in `AddonCalendarEventRecord`. */
export interface AddonCalendarServerEvent {
  id: number;
  /** May hold markup, as the description and the location may. */
  name: string;
  description: string;
  location: string;
  /** "user", "course", "group", "category", "site", or "due" for an activity's deadline. Sites may have others. */
  eventtype: string;
  /** In seconds. */
  timestart: number;
  timeduration: number;
  /** An event of a course, a group or a category names it: otherwise whoever changes the event has to choose it again. */
  courseid?: number;
  groupid?: number;
  categoryid?: number;
  /** What the three stand for, by name. */
  course?: { id: number; fullname: string; url: string };
  groupname?: string;
  category?: { id: number; name: string };
  /** Events of one series have the same. */
  repeatid?: number;
  /** How many events the series has: users decide by it whether to change or delete them all. 1 without a series. */
  eventcount: number;
  canedit: boolean;
  candelete: boolean;
  /** The type of the activity that the event belongs to, and where it is. */
  modulename?: string;
  url?: string;
}

/** What a form says of an event. */
export interface AddonCalendarSubmitEventData {
  name: string;
  eventtype: string;
  /** In seconds. */
  timestart: number;
  /** Markup, whose format is 1. */
  description: { text: string; format: number };
  location: string;
  courseid?: number;
  /** The course of a group event. */
  groupcourseid?: number;
  groupid?: number;
  categoryid?: number;
  /** 0: none, 1: until a time, 2: a number of minutes. */
  duration: 0 | 1 | 2;
  timedurationuntil?: number;
  timedurationminutes?: number;
  repeat: boolean;
  /** How many events the series is to have, one a week. */
  repeats?: number;
  /** The series that the event belongs to, and whether all of it changes. */
  repeatid?: number;
  repeateditall?: 0 | 1;
}

/** What the user may add to the calendar. */
export interface AddonCalendarAccess {
  /** Types of events. */
  types: string[];
  /** Where they may add events for a course or for a group. */
  courses: { id: number; fullname: string }[];
  categories: { id: number; name: string }[];
  /** How the user wants to read times: "12" or "24" hours, or as it is usual in the language. */
  timeformat?: '' | '12' | '24';
}

declare module '@classes/server' {
  interface ServerFunctions {
    /**
     * What the user may see of a month, in order of time. The device decides on which day an event falls, in its own time
     * zone: the site gives what touches the month in UTC, with a day more on either side. `month` counts from 1.
     */
    core_calendar_get_month: {
      params: { year: number; month: number };
      answer: { events: AddonCalendarServerEvent[] };
    };
    core_calendar_get_event: { params: { eventid: number }; answer: AddonCalendarServerEvent };
    core_calendar_get_access: { params: Record<string, never>; answer: AddonCalendarAccess };
    /**
     * Adds an event, or changes the one with the given id. Events of a series keep their time of day in `timezone`, the
     * name of the user's time zone.
     *
     * The answer has every event that is new or different, first the one that was asked for. An event that is changed with
     * `repeat` gets a new series in place of the one it had: `eventids` names those that are gone.
     */
    core_calendar_save_event: {
      params: { eventid?: number; event: AddonCalendarSubmitEventData; timezone: string };
      answer: { events: AddonCalendarServerEvent[]; eventids?: number[] };
    };
    /** One event, or all of its series. What is gone already is no fault. */
    core_calendar_delete_event: { params: { eventid: number; all: boolean }; answer: { eventids: number[] } };
  }
}
