import { expect, test } from 'vitest';
import type { AskThread } from '#common/api/ask.ts';
import {
  type AskedTurn,
  answered,
  asked,
  type FollowUp,
  failed,
  leftToDecide,
  NEW_CONVERSATION,
  reviewed,
  seenTurnId,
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
  expect(done).toMatchObject({ isAsking: false, followUp: { turnId: 't2' } });
  expect(withoutStored(done, '7', [older])).toBe(done);
  expect(withoutStored(done, '7', [thread('t2', 'Up?', 3)])).toMatchObject({
    turns: [],
    followUp: { turnId: 't2' },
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

test('a decision belongs to its action and goes with the answer', () => {
  const done = answered(asked(NEW_CONVERSATION, turn('q', 'Up?', 1)), 'q', reply);
  const decided = reviewed(done, 'a1', { decision: 'rejected', outcome: 'Skipped' });
  expect(decided.followUp?.reviews).toEqual({ a1: { decision: 'rejected', outcome: 'Skipped' } });
  const next = asked(decided, turn('next', 'Why?', 2));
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
  const proposed = open([latest]) as FollowUp;
  const elsewhere = asked(NEW_CONVERSATION, turn('q', 'Up?', 1, '8'));
  const decided = reviewed(withFollowUp(elsewhere, proposed), 'a1', skipped);
  expect(decided.followUp).toMatchObject({ turnId: 't2', reviews: { a1: skipped } });
  expect(withFollowUp(decided, proposed)).toBe(decided);
  const answeredThere = answered(decided, 'q', { ...reply, threadId: 't3' });
  expect(answeredThere.followUp).toBe(decided.followUp);
});
