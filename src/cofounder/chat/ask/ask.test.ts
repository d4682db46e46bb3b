import { beforeEach, expect, test } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import { formatBusinessTotals } from './business-totals.ts';
import { acceptsOffer, offersChange } from './offers.ts';
import { detectReplyStyleFeedback, loadReplyStyle, saveReplyStyle } from './reply-style.ts';
import { buildReportContext, loadReportRow, loadUrgentElsewhere } from './report-context.ts';
import { loadAskHistoryUntil, loadRecentAskHistory } from './threads.ts';

const { client, clear } = await testDatabase();
beforeEach(clear);

const ownerEmail = 'ida@example.com';

test.each([
  ['Your subtitle is weak. Want me to change it?', true],
  ['Shall I go ahead?', true],
  ['I can queue a lower bid if you like.', true],
  ['Altyazıyı güncelleyeyim mi?', true],
  ['Want me to look at Germany too?', false],
  ['Want me to pause it? You could also wait.\n\nDownloads rose.\nRevenue fell.', false],
  ['I queued the new subtitle.', false],
])('"%s" offers a change: %s', (answer, expected) => {
  expect(offersChange(answer)).toBe(expected);
});

test.each([
  ['Do it', true],
  ['ok', true],
  ['Evet, hepsini yap', true],
  ['publish the new one', true],
  ["don't do it", false],
  ['ok, but why did downloads drop then', false],
  ['yes?', false],
  [`do it ${'and then '.repeat(8)}`, false],
])('"%s" accepts an offer: %s', (question, expected) => {
  expect(acceptsOffer(question, 'Want me to change it?')).toBe(expected);
  expect(acceptsOffer(question, 'Changed.')).toBe(false);
});

test.each([
  ['Shorter answers from now on, please', 'short'],
  ['Be more concise', 'short'],
  ["Your replies are way too long, I can't read them", 'short'],
  ['Daha kısa yaz', 'short'],
  ['I want more detailed answers', 'detailed'],
  ['Your answers are too short', 'detailed'],
  ['Write shorter replies to reviews', null],
  ['The description is too long', null],
  ['Why did it take so long?', null],
])('"%s" wishes answers to be %s', (question, style) => {
  expect(detectReplyStyleFeedback(question)).toBe(style);
});

test('the wished length holds until the next wish', async () => {
  expect(await loadReplyStyle(ownerEmail)).toBeNull();
  await saveReplyStyle(ownerEmail, 'short');
  await saveReplyStyle(ownerEmail, 'detailed');
  expect(await loadReplyStyle(ownerEmail)).toBe('detailed');
  expect(await loadReplyStyle('max@example.com')).toBeNull();
});

test('a conversation spans the screens, and only them', async () => {
  const turn = (source_channel: string, minute: number, texts: object) => ({
    owner_email: ownerEmail,
    source_channel,
    created_at: `2026-01-01T10:0${minute}:00Z`,
    ...texts,
  });
  await client
    .from('cofounder_ask_threads')
    .insert([
      turn('web', 1, { question: 'Old', answer: 'Old' }),
      turn('web', 2, { question: ' One? ', answer: 'First.' }),
      turn('alert', 3, { question: 'Alert', answer: 'Alert' }),
      turn('desktop', 4, { question: 'Two?', answer: '' }),
    ]);
  expect(await loadRecentAskHistory(ownerEmail, 'desktop', 2)).toEqual([
    { role: 'user', content: 'One?' },
    { role: 'assistant', content: 'First.' },
    { role: 'user', content: 'Two?' },
  ]);
  expect(await loadRecentAskHistory(ownerEmail, 'alert')).toEqual([]);
});

test('an offer is accepted as it was made, whatever was said since', async () => {
  const turn = (minute: number, question: string, answer: string) => ({
    owner_email: ownerEmail,
    app_id: String(minute),
    source_channel: 'telegram',
    created_at: `2026-01-01T10:0${minute}:00Z`,
    ...{ question, answer },
  });
  const { data } = await client
    .from('cofounder_ask_threads')
    .insert([
      turn(1, 'Hello', 'Hello!'),
      turn(2, 'And Tidewatch?', 'Want me to pause its campaign?'),
      turn(3, 'And Notes?', 'Want me to delete its page?'),
    ])
    .select('id, app_id');
  const offer = data?.find(({ app_id }) => app_id === '2');
  const { appId, history } = (await loadAskHistoryUntil(ownerEmail, offer?.id ?? '', 2)) ?? {};
  expect(appId).toBe('2');
  expect(history?.map(({ content }) => content)).toEqual([
    ...['Hello', 'Hello!', 'And Tidewatch?', 'Want me to pause its campaign?'],
  ]);
  expect(await loadAskHistoryUntil('max@example.com', offer?.id ?? '')).toBeNull();
});

test('the briefing that is asked about, else the latest of the app', async () => {
  const report = (n: number, more = {}) => ({
    id: `00000000-0000-4000-8000-00000000000${n}`,
    owner_email: ownerEmail,
    app_id: '7',
    report: {},
    created_at: `2026-01-0${n}`,
    ...more,
  });
  const [first, latest, foreign] = [
    report(1),
    report(2, { report: { country: 'de' } }),
    report(3, { owner_email: 'max@example.com' }),
  ];
  await client.from('cofounder_reports').insert([first, latest, foreign]);
  const load = async (reportId?: string) => loadReportRow(ownerEmail, '7', reportId);
  expect(await load(first?.id)).toMatchObject({ id: first?.id });
  for (const id of [foreign?.id, 'no id', undefined]) {
    expect(await load(id)).toMatchObject({ id: latest?.id, country: 'de' });
  }
  expect(await loadReportRow(ownerEmail, '8')).toBeNull();
});

test('what is urgent in another app is known, as its newest briefing has it', async () => {
  const alert = (title: string, isUrgent = true) => ({ title, detail: '', isUrgent });
  const briefed = (app_id: string, hour: number, alerts: object[]) => ({
    owner_email: ownerEmail,
    app_id,
    report: { alerts },
    created_at: new Date(Date.now() - hour * 3_600_000).toISOString(),
  });
  await client.from('cofounder_reports').insert([
    briefed('1', 1, [alert('Its own')]),
    briefed('2', 3, [alert('It was so')]),
    briefed('2', 2, [alert('Downloads are down 55%'), alert('No new figures', false)]),
    briefed('3', 30, [alert('Long ago')]),
    // An agency has dozens every morning.
    ...Array.from({ length: 60 }, (_, place) => briefed(`4${place}`, 1, [])),
  ]);
  const ids = ['1', '2', '3', ...Array.from({ length: 60 }, (_, place) => `4${place}`)];
  const apps = ids.map((appId) => ({ appId, appName: `App ${appId}` }));
  const told = await loadUrgentElsewhere(ownerEmail, '1', apps);
  expect(told.split('\n').slice(4)).toEqual(['- App 2: Downloads are down 55%']);
  expect(await loadUrgentElsewhere(ownerEmail, '2', apps.slice(1))).toBe('');
});

test('a briefing is background, cut to its beginning', () => {
  const context = (report: object, period_from: string | null = null) =>
    buildReportContext({ report, period_from, period_to: '2026-01-07' });
  const numbers = {
    health: { asoScore: 61, grade: 'Good', downloadsLast7d: 12_345, revenueLast7d: 99.5 },
  };
  expect(context(numbers, '2026-01-01')).toContain(`(2026-01-01 → 2026-01-07)`);
  expect(context(numbers)).toContain(`(recent)`);
  expect(context(numbers)).toContain(`### Headline numbers
- ASO score: 61/100 (Good)
- Downloads (7 days): 12,345
- Store revenue (7 days): $99.50
`);
  expect(context({ briefingMarkdown: 'x'.repeat(801) })).toContain(`\n${'x'.repeat(800)}\n…\n`);
  expect(context({ briefingMarkdown: ` ${'x'.repeat(800)} ` })).not.toContain('…');
  const alerts = [{ title: '12 of 13 reviews gave one star', detail: '“It crashes”' }];
  expect(context({ alerts })).toContain('\n- 12 of 13 reviews gave one star: “It crashes”');
  expect(context({})).not.toContain('###');
});

const figure = (id: string, value: number) => ({ id, value });

test.each([
  [null, 'Money numbers'],
  [{ metrics: [figure('active_trials', 3)] }, 'Money numbers'],
  [
    {
      metrics: [figure('mrr', 1204.5), figure('active_trials', 0)],
      activeSubscriptions: 12_345,
      monthlyChurnPct: 2.36,
      netSubscribers30d: 0,
    },
    'MRR $1,204.50 · active subscriptions 12,345 · active trials 0 · churn 2.4% a month · net subscribers 30d +0\n',
  ],
  [{ metrics: [figure('active_subscriptions', 7)] }, '\nactive subscriptions 7\n'],
])('the totals of a product %#', (summary, told) => {
  expect(formatBusinessTotals(summary, 'Tidewatch')).toContain(told);
});
