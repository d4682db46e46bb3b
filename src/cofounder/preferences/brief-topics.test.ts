import { expect, test } from 'vitest';
import {
  describeExcludedTopicLines,
  dropExcludedTopics,
  findExcludedTopicLines,
  formatExcludedTopicsDirective,
  parseBriefTopics,
  stripTopicsFromContext,
  withoutExcludedFigures,
} from './brief-topics.ts';

test('only known topics count, once', () => {
  expect(parseBriefTopics(['weather', 'revenue', 'revenue'])).toEqual(['revenue']);
  expect(parseBriefTopics('revenue')).toEqual([]);
});

test.each([
  ['MRR is up', true],
  ['New subscribers', true],
  ['Refunds: 3', true],
  ['Test a win-back offer', true],
  ['Two price points', true],
  ['Prices in Japan', false],
  ['Win back rank 3', false],
  ['The arrow icon of Märr', false],
  ['arr_total', false],
])('%j mentions revenue: %s', (line, isMentioned) => {
  expect(findExcludedTopicLines(line, ['revenue'])).toEqual(isMentioned ? [line] : []);
});

test('sections and lines about an excluded topic never reach the model', () => {
  const context = [
    '# Tides',
    'Downloads 320',
    'ARPU 1.20',
    '## Revenue',
    'Total 1,200',
    '#### Detail',
    '### Reviews',
    '#### MRR in reviews',
    'Four stars',
  ].join('\n');
  expect(stripTopicsFromContext(context, ['revenue'])).toBe(
    '# Tides\nDownloads 320\n### Reviews\nFour stars',
  );
  expect(stripTopicsFromContext(context, [])).toBe(context);
});

test('items about an excluded topic are dropped from the report and counted', () => {
  const report = {
    headline: 'Refunds',
    briefingMarkdown: 'MRR rose.\n1. Raise MRR\n• Fix the icon\n- Trial copy',
    prioritizedActions: [
      { category: 'aso', action: 'New subtitle' },
      { category: 'product', action: 'Onboarding', impactMetric: 'retention' },
      { category: 'product', action: 'Move the paywall' },
    ],
    proposedExternalActions: [
      { type: 'lifecycle_campaign' },
      { type: 'linear_issue', title: 'Revenue chart' },
    ],
  };
  expect(dropExcludedTopics(report, ['revenue'])).toEqual({
    dropped: 5,
    report: {
      headline: 'Refunds',
      briefingMarkdown: 'MRR rose.\n• Fix the icon',
      prioritizedActions: [report.prioritizedActions[0]],
      proposedExternalActions: [report.proposedExternalActions[1]],
    },
  });
  const highlights = [{ category: 'revenue', title: 'Up', detail: '' }, { title: 'Icon' }];
  expect(dropExcludedTopics({ highlights }, ['revenue']).report.highlights).toEqual([
    { title: 'Icon' },
  ]);
  expect(dropExcludedTopics(report, [])).toEqual({ report, dropped: 0 });
});

test('the model is told what to leave out and which lines still have it', () => {
  expect(formatExcludedTopicsDirective([])).toBe('');
  expect(formatExcludedTopicsDirective(['revenue'])).toContain(
    'Leave out entirely: revenue, MRR, IAP',
  );
  const lines = ['a', 'b', 'c', 'd', 'e'].map((letter) => letter.repeat(200));
  const sentence = describeExcludedTopicLines(lines, ['revenue']);
  expect(sentence).toContain('5 line(s) mention it: "aaa');
  expect(sentence.endsWith(`; "${'d'.repeat(120)}"`)).toBe(true);
});

test('the figures of a briefing come without money when that is excluded', () => {
  const health = { downloadsLast7d: 4, revenueLast7d: 9, economics: { cacUsd: 1 } };
  const report = { headline: 'Up', health, retention: { churnRatePct: 1 } } as never;
  expect(withoutExcludedFigures(report, [])).toBe(report);
  expect(withoutExcludedFigures(report, ['revenue'])).toEqual({
    headline: 'Up',
    health: { downloadsLast7d: 4 },
  });
});
