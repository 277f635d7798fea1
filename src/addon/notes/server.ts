/** "personal": only for its author; "course" and "site": for all who may see notes there. */
export type AddonNotesType = 'personal' | 'course' | 'site';

export interface AddonNotesNoteRecord {
  id: number;
  courseid: number;
  /** Whom the note is about. */
  userid: number;
  userfullname: string;
  profileimageurl?: string;
  publishstate: AddonNotesType;
  /** Site text. */
  content: string;
  /** In seconds. */
  lastmodified: number;
  /** Who wrote it last. */
  usermodified: number;
}

declare module '@classes/server' {
  interface ServerFunctions {
    /** The notes about people in a course, or about one of them; the newest first. */
    core_notes_get_notes: {
      params: { courseid: number; publishstate: AddonNotesType; userid?: number };
      answer: { notes: AddonNotesNoteRecord[]; candelete: boolean };
    };
    /** `text` is plain text, as it was typed. */
    core_notes_create_note: {
      params: { courseid: number; userid: number; publishstate: AddonNotesType; text: string };
      answer: { note: AddonNotesNoteRecord };
    };
    core_notes_update_note: {
      params: { noteid: number; publishstate: AddonNotesType; text: string };
      answer: { note: AddonNotesNoteRecord };
    };
    /** Does nothing when it is gone already. */
    core_notes_delete_note: { params: { noteid: number }; answer: Record<string, never> };
  }
}
