import { expect, test } from 'vitest';
import {
  buildAskTheme,
  buildRunTheme,
  formatLibraryContextForContext,
  truncateAtHeading,
} from './library-context.ts';

const document = (path: string, content: string, title: string | null = null) => ({
  path,
  content,
  title,
});

test('a run is about its plans and the briefing before it', () => {
  expect(
    buildRunTheme({
      roadmapFocus: ' Widgets\n first ',
      activeGoals: [
        { label: '', metric: 'paying_subscribers' },
        { label: 'Top 10', metric: 'x' },
      ],
      previousBriefing: { headline: null, requestedActions: ['a', 'b', 'c', 'd'] },
    }),
  ).toBe('Widgets first · paying subscribers · Top 10 · a · b · c');
  expect(buildRunTheme({})).toBe('');
});

test('a short question takes its subject from the turns before it', () => {
  const earlier = ['How is Germany doing?', ' ', 'And France?'];
  expect(buildAskTheme('And  Japan?', earlier)).toBe(
    'And Japan? · And France? · How is Germany doing?',
  );
  const long = 'What do we know about people who cancel in the first week?';
  expect(buildAskTheme(long, earlier)).toBe(long);
  expect(buildAskTheme(' ', earlier)).toBe('');
  expect(buildAskTheme('x'.repeat(700))).toHaveLength(600);
});

const words = 'word '.repeat(30).trim();

test.each([
  ['fits', ' short ', 'short', null],
  ['before a heading', `# A\n\n## B\nfew\n## C\n${words}\n## D`, '# A\n\n## B\nfew', ['C', 'D']],
  ['at a paragraph', `# A\n${'x'.repeat(60)}\n\n${words}`, `# A\n${'x'.repeat(60)}`, []],
  ['at a word', `# A\n${words}\n## Late`, `# A\n${'word '.repeat(19).trim()}`, ['Late']],
  ['anywhere', 'x'.repeat(200), 'x'.repeat(100), []],
])('a text is cut: %s', (_, content, text, omitted) => {
  expect(truncateAtHeading(content, 100)).toEqual({
    text,
    isCut: omitted !== null,
    omitted: omitted ?? [],
  });
});

test('each document gets its share and says what is missing', () => {
  const headings = Array.from({ length: 8 }, (_, index) => `## H${index}`).join('\n');
  const long = document(
    'Plan.md',
    `${'x'.repeat(2300)}\n${headings}\n${'y'.repeat(9000)}`,
    'plan.MD',
  );
  const text = formatLibraryContextForContext({
    alwaysInject: [long, document('b.md', 'Short', 'Notes'), document('c.md', ' ')],
    retrieved: [document('b.md', 'Short')],
    agentsMd: { content: 'Be kind' },
  });
  expect(text).toMatch(/^\n\n## Workspace rules \(AGENTS.md\)\nBe kind\n\n## Business context\n/);
  expect(text).toContain('it wins.\n\n### Plan.md\n\nxxx');
  expect(text).toContain(
    '_(Truncated for length. Omitted sections: H7. Use read_document("Plan.md") if you need them.)_',
  );
  expect(text.endsWith('\n\n### b.md — Notes\n\nShort')).toBe(true);
  const section = formatLibraryContextForContext({ retrieved: [long] });
  expect(section).toContain('sections: H0, H1, H2, H3, H4, H5, +2 more. Use');
  expect(section).toContain("related to today's focus");
});

test('what was found shares a budget', () => {
  const lengthsOf = (...sizes: number[]) => {
    const retrieved = sizes.map((size, index) => document(`${index}.md`, 'x'.repeat(size)));
    const text = formatLibraryContextForContext({ retrieved, retrievedFor: 'question' });
    return [...text.matchAll(/^x+$/gm)].map(([line]) => line.length);
  };
  expect(lengthsOf(5000, 5000, 5000, 5000)).toEqual([1200, 1200, 1200]);
  expect(lengthsOf(1000, 1000, 1000, 5000)).toEqual([1000, 1000, 1000, 600]);
  expect(lengthsOf(1, 1, 1, 1, 1)).toHaveLength(4);
});

test('rules that are cut say so', () => {
  const [agentsMd, retrieved] = [
    { content: 'Be kind.\n\n'.repeat(900) },
    [document('a.md', 'Short')],
  ];
  expect(formatLibraryContextForContext({ agentsMd, retrieved })).toContain(
    'Be kind.\n\n_(Truncated for length. Use read_document("AGENTS.md") if you need the rest.)_',
  );
});

test('rules alone make no context', () => {
  expect(formatLibraryContextForContext({ agentsMd: { content: 'Be kind' } })).toBe('');
});
