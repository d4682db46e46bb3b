import { expect, test } from 'vitest';
import type { AskThread } from '../data/chat.ts';
import {
  answered,
  asked,
  failed,
  leftToDecide,
  NEW_CONVERSATION,
  reviewed,
  type Turn,
  turnsToShow,
  withFollowUp,
  withoutStored,
} from './conversation.ts';

const minute = (n: number) => `2026-06-01T12:0${n}:00Z`;

const thread = (id: string, question: string, at: number): AskThread => ({
  id,
  question,
  answer: `${question}!`,
  created_at: minute(at),
  app_id: '7',
});
const turn = (id: string, question: string, at: number): Turn => ({
  id,
  question,
  answer: null,
  createdAt: minute(at),
  pending: true,
});
const reply = {
  answer: 'Up!',
  threadId: 't2',
  offersAction: false,
  proposedActions: [{ id: 'a1', title: 'New subtitle', type: 'asc_metadata_update' }],
};
const shown = (threads: AskThread[], own: readonly Turn[]) =>
  turnsToShow(threads, own).map(({ id }) => id);

test('an answer gives way to its stored copy, never to an older one of the same question', () => {
  const older = thread('t1', 'Up?', 1);
  const sent = asked(NEW_CONVERSATION, turn('local', 'Up?', 2), '7');
  const done = answered(sent, 'local', reply);
  expect(shown([older], sent.turns)).toEqual(['t1', 'local']);
  expect(shown([older], done.turns)).toEqual(['t1', 't2']);
  expect(shown([thread('t2', 'Up?', 3), older], done.turns)).toEqual(['t1', 't2']);
  expect(done).toMatchObject({ isAsking: false, followUp: { turnId: 't2' } });
  expect(withoutStored(done, [older])).toBe(done);
  expect(withoutStored(done, [thread('t2', 'Up?', 3)])).toMatchObject({
    turns: [],
    followUp: { turnId: 't2' },
  });
});

test('a failed question stays where it was asked, and is there to send again', () => {
  const down = failed(asked(NEW_CONVERSATION, turn('q1', 'Up?', 1), '7'), 'q1', 'Down');
  const sent = asked(down, turn('q2', 'Why?', 2), '7');
  expect(shown([thread('t0', 'Hi', 0)], sent.turns)).toEqual(['t0', 'q1', 'q2']);
  const stored = [thread('t2', 'Why?', 3), thread('t0', 'Hi', 0)];
  expect(shown(stored, answered(sent, 'q2', reply).turns)).toEqual(['t0', 'q1', 't2']);
});

test('a question that the end of the application cut off is gone once its answer is stored', () => {
  const cutOff = { ...turn('q1', 'Up?', 2), pending: false, error: 'Closed', isCutOff: true };
  expect(shown([thread('t1', 'Up?', 1)], [cutOff])).toEqual(['t1', 'q1']);
  expect(shown([thread('t1', 'Up?', 3)], [cutOff])).toEqual(['t1']);
});

test('an answer for an app that the owner has left changes nothing but the waiting', () => {
  const sent = asked(NEW_CONVERSATION, turn('q1', 'Up?', 1), '7');
  const elsewhere = { ...sent, appId: null, turns: [] };
  expect(answered(elsewhere, 'q1', reply)).toEqual({ ...elsewhere, isAsking: false });
});

test('a decision belongs to its action and goes with the answer', () => {
  const done = answered(asked(NEW_CONVERSATION, turn('q', 'Up?', 1), '7'), 'q', reply);
  const decided = reviewed(done, 'a1', { decision: 'rejected', outcome: 'Skipped' });
  expect(decided.followUp?.reviews).toEqual({ a1: { decision: 'rejected', outcome: 'Skipped' } });
  const next = asked(decided, turn('next', 'Why?', 2), '7');
  expect(reviewed(next, 'a1', { decision: 'rejected', outcome: 'Skipped' })).toBe(next);
});

test('whoever comes back decides on what the last answer proposed, and sees what came of it', () => {
  const older = { ...thread('t1', 'Up?', 1), proposedActions: reply.proposedActions };
  const latest = { ...thread('t2', 'Why?', 2), proposedActions: reply.proposedActions };
  const open = (threads: AskThread[], own: readonly Turn[] = []) =>
    leftToDecide(turnsToShow(threads, own), threads);
  expect(open([latest, older])).toMatchObject({ turnId: 't2', proposals: [{ id: 'a1' }] });
  expect(open([thread('t2', 'Why?', 2), older])).toBeNull();
  expect(open([latest], [turn('next', 'And?', 3)])).toBeNull();

  const skipped = { decision: 'rejected', outcome: 'Skipped' } as const;
  const elsewhere = asked(NEW_CONVERSATION, turn('q', 'Up?', 1), '8');
  const taken = withFollowUp(elsewhere, '7', open([latest]));
  expect(reviewed(taken, 'a1', skipped)).toMatchObject({
    appId: '7',
    turns: [],
    followUp: { turnId: 't2', reviews: { a1: skipped } },
  });
  expect(withFollowUp(taken, '7', null)).toBe(taken);
});
