import { PracticeError, type PracticeContext, definePractice, enterCourse, may } from '@site/practice';
import type { PracticeWorld } from '@site/world';

import { summaryOf } from '../../core/user/practice';
import type { AddonNotesNoteRecord, AddonNotesType } from './server';

interface PracticeNote {
  id: number;
  courseid: number;
  userid: number;
  publishstate: AddonNotesType;
  text: string;
  time: number;
  author: number;
}

const notes = new WeakMap<PracticeWorld, PracticeNote[]>();

function listOf(world: PracticeWorld): PracticeNote[] {
  const list = notes.get(world) ?? [];
  notes.set(world, list);

  return list;
}

function enter(courseid: number, context: PracticeContext): void {
  if (!may('notes:manage', { course: enterCourse(courseid, context) }, context)) {
    throw new PracticeError('nopermissions', 'You may not see notes about others here.');
  }
}

function toRecord({ text, time, author, ...note }: PracticeNote, context: PracticeContext): AddonNotesNoteRecord {
  const { fullname, profileimageurl } = summaryOf(context.world.getUser(note.userid)!, context);
  const content = text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/\n/g, '<br>');

  return { ...note, userfullname: fullname, profileimageurl, content, lastmodified: time, usermodified: author };
}

/** The note, for those who may change it. */
function own(noteid: number, context: PracticeContext): PracticeNote | undefined {
  const note = listOf(context.world).find(({ id }) => id === noteid);
  if (note) {
    enter(note.courseid, context);
    if (note.publishstate === 'personal' && note.author !== context.user.id) {
      throw new PracticeError('nopermissions', 'This note belongs to somebody else.');
    }
  }

  return note;
}

export default definePractice({
  rights: { 'notes:manage': ['assistant', 'teacher'] },
  navigationOptions: { notes: (course, context) => may('notes:manage', { course }, context) },

  current: {
    core_notes_update_note: ({ noteid }, context) => {
      const { publishstate, text } = own(noteid, context) ?? {};

      return { publishstate, text };
    },
  },

  functions: {
    core_notes_get_notes: ({ courseid, publishstate, userid }, context) => {
      enter(courseid, context);

      return {
        candelete: true,
        notes: listOf(context.world)
          .filter(
            (note) => note.publishstate === publishstate && (publishstate === 'site' || note.courseid === courseid),
          )
          .filter((note) => publishstate !== 'personal' || note.author === context.user.id)
          .filter((note) => !userid || note.userid === userid)
          .sort((a, b) => b.time - a.time || b.id - a.id)
          .map((note) => toRecord(note, context)),
      };
    },
    core_notes_create_note: ({ text, ...params }, context) => {
      enter(params.courseid, context);
      if (!text.trim()) {
        throw new PracticeError('emptynote', 'A note needs some words.');
      }
      const { world, user } = context;
      const note = { ...params, text, id: world.nextId(), time: world.time, author: user.id };
      listOf(world).push(note);

      return { note: toRecord(note, context) };
    },
    core_notes_update_note: ({ noteid, publishstate, text }, context) => {
      const note = own(noteid, context);
      if (!note) {
        throw new PracticeError('notegone', 'This note has been deleted.');
      }
      Object.assign(note, { publishstate, text, time: context.world.time, author: context.user.id });

      return { note: toRecord(note, context) };
    },
    core_notes_delete_note: ({ noteid }, context) => {
      const note = own(noteid, context);
      notes.set(
        context.world,
        listOf(context.world).filter((other) => other !== note),
      );

      return {};
    },
  },

  content(world) {
    const { id } = world.addCourse({ fullname: 'Swimming' });
    const add = (user: string, publishstate: AddonNotesType, text: string, author: string, days: number): void => {
      listOf(world).push({
        id: world.nextId(),
        courseid: id,
        userid: world.getUser(user)!.id,
        publishstate,
        text,
        time: world.inDays(-days),
        author: world.getUser(author)!.id,
      });
    };
    add('mina', 'course', 'Dives like a seal, but forgets to breathe.\nTell her before the race.', 'ada', 3);
    add('omar', 'course', 'Needs <b>warm</b> water & a slow start.', 'jonas', 1);
    add('lea', 'personal', 'Ask about the knee.', 'ada', 0.1);
    add('omar', 'site', 'May leave at five: the last bus.', 'ada', 20);
  },
});
