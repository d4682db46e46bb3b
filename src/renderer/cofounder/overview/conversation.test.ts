import { expect, test } from 'vitest';
import type { AskThread } from '#common/api/ask.ts';
import {
  type AskedTurn,
  answered,
  asked,
  type FollowUp,
  failed,
  followUpOf,
  NEW_CONVERSATION,
  reviewed,
  seenTurnId,
  type Turn,
  turnsToShow,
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
const turn = (id: string, question: string, at: number, appId = '7'): AskedTurn => ({
  id,
  appId,
  question,
  answer: null,
  createdAt: minute(at),
  pending: true,
});
const reply = {
  answer: 'Up!',
  threadId: 't2',
  offersAction: false,
  proposedActions: [
    { id: 'a1', title: 'New subtitle', type: 'asc_metadata_update', text: null, reason: null },
  ],
};
const shown = (threads: AskThread[], own: readonly Turn[]) =>
  turnsToShow(threads, own).map(({ id }) => id);

test('an answer gives way to its stored copy, never to an older one of the same question', () => {
  const older = thread('t1', 'Up?', 1);
  const sent = asked(NEW_CONVERSATION, turn('local', 'Up?', 2));
  const done = answered(sent, 'local', reply);
  expect(shown([older], sent.turns)).toEqual(['t1', 'local']);
  expect(shown([older], done.turns)).toEqual(['t1', 't2']);
  expect(shown([thread('t2', 'Up?', 3), older], done.turns)).toEqual(['t1', 't2']);
  expect(done).toMatchObject({ isAsking: false, followUps: [{ turnId: 't2' }] });
  expect(withoutStored(done, '7', [older])).toBe(done);
  expect(withoutStored(done, '7', [thread('t2', 'Up?', 3)])).toMatchObject({
    turns: [],
    followUps: [{ turnId: 't2' }],
  });
});

test('a failed question stays where it was asked, and is there to send again', () => {
  const down = failed(asked(NEW_CONVERSATION, turn('q1', 'Up?', 1)), 'q1', 'Down');
  const sent = asked(down, turn('q2', 'Why?', 2));
  expect(shown([thread('t0', 'Hi', 0)], sent.turns)).toEqual(['t0', 'q1', 'q2']);
  const stored = [thread('t2', 'Why?', 3), thread('t0', 'Hi', 0)];
  expect(shown(stored, answered(sent, 'q2', reply).turns)).toEqual(['t0', 'q1', 't2']);
});

test('a question that the end of the application cut off is gone once its answer is stored', () => {
  const cutOff = { ...turn('q1', 'Up?', 2), pending: false, error: 'Closed', isCutOff: true };
  expect(shown([thread('t1', 'Up?', 1)], [cutOff])).toEqual(['t1', 'q1']);
  expect(shown([thread('t1', 'Up?', 3)], [cutOff])).toEqual(['t1']);
});

test('a question waits for its owner to come back to its app', () => {
  const down = failed(asked(NEW_CONVERSATION, turn('q1', 'Up?', 1)), 'q1', 'Down');
  const elsewhere = asked(down, turn('q2', 'Up?', 2, '8'));
  const done = answered(elsewhere, 'q2', reply);
  const stored = [thread('t2', 'Up?', 3)];
  expect(withoutStored(done, '8', stored).turns).toMatchObject([{ id: 'q1', error: 'Down' }]);
  expect(withoutStored(done, '7', stored)).toBe(done);
});

test('an answer for another owner changes nothing but the waiting', () => {
  const other = { ...NEW_CONVERSATION, isAsking: true };
  expect(answered(other, 'q1', reply)).toEqual(NEW_CONVERSATION);
});

test('an answer that the history did not take says so', () => {
  const sent = asked(NEW_CONVERSATION, turn('q', 'Up?', 1));
  expect(answered(sent, 'q', reply).turns).toMatchObject([{ id: 't2', isUnsaved: false }]);
  const unsaved = answered(sent, 'q', { ...reply, threadId: null });
  expect(unsaved.turns).toMatchObject([{ id: 'q', answer: 'Up!', isUnsaved: true }]);
});

test.each([
  ['the last answer, also under a question that failed', [reply, 'Down'], 't2'],
  ['no earlier one where the last answer was not stored', [reply, { ...reply, threadId: null }]],
])('a yes answers %s', (_, outcomes, id?: string) => {
  let now = NEW_CONVERSATION;
  for (const [place, outcome] of outcomes.entries()) {
    now = asked(now, turn(`q${place}`, 'Up?', place));
    now =
      typeof outcome === 'string'
        ? failed(now, `q${place}`, outcome)
        : answered(now, `q${place}`, outcome);
  }
  expect(seenTurnId(now.turns)).toBe(id);
});

test('each answer keeps what it proposes until that is decided, and then what came of it', () => {
  const skipped = { decision: 'rejected', outcome: 'Skipped' } as const;
  const [first] = reply.proposedActions;
  const second = { ...first, id: 'a2' } as (typeof reply.proposedActions)[0];
  const ask = (before: typeof NEW_CONVERSATION, id: string, answer: typeof reply) =>
    answered(asked(before, turn(`local ${id}`, 'Up?', 1)), `local ${id}`, {
      ...answer,
      threadId: id,
    });
  const one = ask(NEW_CONVERSATION, 't1', { ...reply, offersAction: true });
  const two = ask(one, 't2', { ...reply, proposedActions: [second] });
  expect(followUpOf(one, [], 't1')).toMatchObject({
    offersAction: true,
    proposals: [{ id: 'a1' }],
  });
  // Only what stands last can be answered with a "yes".
  expect(followUpOf(two, [], 't1')).toMatchObject({
    offersAction: false,
    proposals: [{ id: 'a1' }],
  });
  expect(followUpOf(two, [], 't2')?.proposals).toEqual([second]);

  const decidedElsewhere = [{ ...thread('t1', 'Up?', 1), proposedActions: [] }];
  expect(followUpOf(two, decidedElsewhere, 't1')).toBeNull();
  const decided = reviewed(two, followUpOf(two, [], 't1') as FollowUp, 'a1', skipped);
  expect(followUpOf(decided, decidedElsewhere, 't1')?.proposals).toMatchObject([{ id: 'a1' }]);
  expect(decided.reviews).toEqual({ a1: skipped });
});

test('whoever comes back decides on what is open, and sees what came of it', () => {
  const open = [{ ...thread('t1', 'Up?', 1), proposedActions: reply.proposedActions }];
  const proposed = followUpOf(NEW_CONVERSATION, open, 't1') as FollowUp;
  expect(proposed).toMatchObject({ turnId: 't1', offersAction: false, proposals: [{ id: 'a1' }] });
  const waiting = { decision: 'approved', outcome: null } as const;
  const decided = reviewed(NEW_CONVERSATION, proposed, 'a1', waiting);
  const done = reviewed(decided, proposed, 'a1', { ...waiting, outcome: 'Done' });
  expect(done.followUps).toHaveLength(1);
  const after = [{ ...thread('t1', 'Up?', 1), proposedActions: [] }];
  expect(followUpOf(done, after, 't1')?.proposals).toEqual(reply.proposedActions);
});
