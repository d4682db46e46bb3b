import { expect, test } from 'vitest';
import type { MemoryFact } from '#common/api/memory.ts';
import { rankFactsForContext, scoreFactForContext } from './fact-ranking.ts';

const now = Date.parse('2026-07-01T00:00:00Z');
const daysFromNow = (days: number) => new Date(now + days * 86_400_000).toISOString();

const fact = (id: string, more: Partial<MemoryFact> = {}): MemoryFact => ({
  id,
  ownerEmail: 'maya@lanternrow.example',
  appId: null,
  key: id,
  value: id,
  previousValue: null,
  source: 'agent',
  status: 'active',
  kind: 'observation',
  confidence: 1,
  importance: 0.5,
  importBatchId: null,
  reflectionId: null,
  expiresAt: null,
  createdAt: daysFromNow(0),
  updatedAt: daysFromNow(0),
  ...more,
});

const many = (count: number, prefix: string, more: Partial<MemoryFact> = {}) =>
  Array.from({ length: count }, (_, index) => fact(`${prefix}${index}`, more));

const idsOf = (
  facts: MemoryFact[],
  options: { limit: number; appId?: string; reserved?: number },
) => rankFactsForContext(facts, { now, ...options }).map((one) => one.id);

test('old notes fade, durable facts only to half, and rules weigh more', () => {
  const score = (more: Partial<MemoryFact>) =>
    scoreFactForContext(fact('a', { importance: 1, ...more }), now);
  expect(score({ updatedAt: daysFromNow(3) })).toBe(1);
  expect(score({ updatedAt: daysFromNow(-900) })).toBe(0.5);
  expect(score({ updatedAt: daysFromNow(-60), expiresAt: daysFromNow(1) })).toBeCloseTo(1 / Math.E);
  expect(score({ kind: 'anti_pattern' })).toBe(1.25);
  expect(score({ kind: 'constraint' })).toBe(1.15);
});

test('rules come on top of the limit, and what the owner said has places of its own', () => {
  const rules = many(12, 'rule', { kind: 'constraint', importance: 0.1 });
  const notes = many(8, 'note', { importance: 0.9 });
  const said = many(3, 'said', { source: 'user', importance: 0.2 });
  expect(idsOf([...rules, ...notes], { limit: 0 })).toHaveLength(10);
  const ids = idsOf([...notes, ...notes, ...said, ...rules.slice(0, 2)], { limit: 4, reserved: 2 });
  expect(ids).toEqual(['note0', 'note1', 'said0', 'said1', 'rule0', 'rule1']);
});

test('of equal facts the asked app’s takes the owner’s place', () => {
  const said = [fact('global', { source: 'user' }), fact('app', { source: 'user', appId: '1' })];
  expect(idsOf(said, { limit: 1, appId: '1' })).toEqual(['app']);
  expect(idsOf(said, { limit: 1 })).toEqual(['global']);
});

test('few short-lived notes compete, and none that expired', () => {
  const journal = many(9, 'journal', { importance: 1, expiresAt: daysFromNow(2) });
  const expired = fact('expired', { importance: 1, expiresAt: daysFromNow(0) });
  const ids = idsOf([expired, ...journal, fact('durable')], { limit: 8 });
  expect(ids).toEqual(['journal0', 'journal1', 'journal2', 'journal3', 'durable']);
});
