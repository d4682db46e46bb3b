import { expect, test } from 'vitest';
import { buildAss } from './captions.ts';
import { buildRenderPlan } from './render-plan.ts';
import type { SequenceShot, SequenceSpec } from './sequence-spec.ts';
import type { WordTiming } from './word-timing.ts';

const still: SequenceShot = { nodeId: 'still', kind: 'image', source: { assetId: 'a' } };
const clip: SequenceShot = { nodeId: 'clip', kind: 'video', source: { assetId: 'b' } };

const specOf = (shots: SequenceShot[], more: Partial<SequenceSpec> = {}): SequenceSpec => ({
  ...{ version: 1, shots, transition: 'cut', duckUnderSpeech: true, phoneLook: true },
  ...more,
});

const lasting = (...seconds: number[]) =>
  seconds.map((durationSec) => ({ durationSec, hasAudio: true }));

/** Words of 0.4 s, one after the other. */
const spoken = (text: string, from = 0): WordTiming[] =>
  text.split(' ').map((word, index) => ({
    text: word,
    start: from + index * 0.4,
    end: from + index * 0.4 + 0.4,
  }));

test.each([
  ['the whole clip', {}, 0, 5],
  ['trimmed past its end', { trimIn: 9 }, 4.5, 0.5],
  ['an end before its start', { trimIn: 2, trimOut: 1 }, 2, 0.5],
  ['both ends', { trimIn: 1, trimOut: 3 }, 1, 2],
])('%s', (_, trim, trimIn, duration) => {
  const { shots } = buildRenderPlan(specOf([{ ...clip, ...trim }]), lasting(5));
  expect(shots[0]).toMatchObject({ trimIn, duration, hasAudio: true });
});

test('crossfades overlap, and nothing drifts', () => {
  const plan = buildRenderPlan(
    specOf([still, clip, clip], { transition: 'crossfade', cta: { line: 'Get it', seconds: 0 } }),
    lasting(0, 9, 6.01),
  );
  expect(plan.crossfade).toBe(0.4);
  expect(plan.shots.map(({ start }) => start)).toEqual([0, 2.1, 10.7]);
  expect(plan).toMatchObject({ shotsEnd: 16.7, totalDuration: 18.7 });
  expect(buildRenderPlan(specOf([still], { transition: 'crossfade' }), []).crossfade).toBe(0);
});

test('the end card is seen for a second at least', () => {
  const spec = specOf([still], { cta: { line: ' Get it ', appName: ' ', seconds: 0.5 } });
  expect(buildRenderPlan(spec, []).endCard).toEqual({
    ...{ start: 2.5, duration: 1, line: 'Get it', appName: null, hasIcon: false },
  });
});

test.each([
  ['the end card', { cta: { line: 'Get it', seconds: 2 } }, [2.5, 2.5], 5],
  ['without one the last photo', {}, [2.5, 5.5], 8],
])('the voice ends its sentence: %s lasts longer', (_, more, durations, shotsEnd) => {
  const source = { assetId: 'voice' };
  const voiceover = { source, startAfterShots: 9, wordTimings: spoken('a b c d e', 3.5) };
  const plan = buildRenderPlan(specOf([still, still], { voiceover, ...more }), []);
  expect(plan.voiceoverStart).toBe(2.5);
  expect(plan.shots.map(({ duration }) => duration)).toEqual(durations);
  expect(plan).toMatchObject({ shotsEnd, totalDuration: 8 });
});

test('a shot shows its caption unless someone speaks', () => {
  const shots = [
    { ...clip, caption: 'hidden', wordTimings: spoken('early Hello there.', 0), trimIn: 0.4 },
    { ...still, caption: 'open the app' },
  ];
  const { captions } = buildRenderPlan(specOf(shots, { hook: 'wait what' }), lasting(2.4));
  expect(captions.map(({ start, end, style, lines }) => [start, end, style, lines])).toEqual([
    [0, 3, 'hook', [['wait', 'what']]],
    [0, 0.4, 'karaoke', [['Hello', 'there.']]],
    [0.4, 0.95, 'karaoke', [['Hello', 'there.']]],
    [2.05, 4.5, 'caption', [['open', 'the', 'app']]],
  ]);
});

const dialogue = (spec: SequenceSpec, probes = lasting(9)) =>
  buildAss(buildRenderPlan(spec, probes))
    .split('\n')
    .filter((line) => line.startsWith('Dialogue'))
    .map((line) =>
      line
        .split(',')
        .slice(1)
        .join(',')
        .replace(/,,0,0,0,,/, ' '),
    );

test('pages end with their sentence, and never stand beside the next', () => {
  const words = spoken('One two three four five six seven. Eight');
  expect(dialogue(specOf([{ ...clip, wordTimings: words }]))).toEqual([
    '0:00:00.00,0:00:00.40,Karaoke {\\1c&H0000D7FF&}One{\\1c&H00FFFFFF&} two three\\Nfour five six',
    '0:00:00.40,0:00:00.80,Karaoke One {\\1c&H0000D7FF&}two{\\1c&H00FFFFFF&} three\\Nfour five six',
    '0:00:00.80,0:00:01.20,Karaoke One two {\\1c&H0000D7FF&}three{\\1c&H00FFFFFF&}\\Nfour five six',
    '0:00:01.20,0:00:01.60,Karaoke One two three\\N{\\1c&H0000D7FF&}four{\\1c&H00FFFFFF&} five six',
    '0:00:01.60,0:00:02.00,Karaoke One two three\\Nfour {\\1c&H0000D7FF&}five{\\1c&H00FFFFFF&} six',
    '0:00:02.00,0:00:02.40,Karaoke One two three\\Nfour five {\\1c&H0000D7FF&}six{\\1c&H00FFFFFF&}',
    '0:00:02.40,0:00:02.80,Karaoke {\\1c&H0000D7FF&}seven.{\\1c&H00FFFFFF&}',
    '0:00:02.80,0:00:03.35,Karaoke {\\1c&H0000D7FF&}Eight{\\1c&H00FFFFFF&}',
  ]);
});

test.each([
  ['words of a sentence without blanks', '毎日が楽しい。', '{lit}毎日が{white}楽しい。'],
  ['words read from the right', 'שלום עולם!', '{lit}\u200Fשלום{white} \u200Fעולם!'],
])('%s are lit one by one', (_, text, first) => {
  const [line] = dialogue(specOf([{ ...clip, wordTimings: spoken(text) }]));
  const marked = line
    ?.replace('{\\1c&H0000D7FF&}', '{lit}')
    .replace('{\\1c&H00FFFFFF&}', '{white}');
  expect(marked?.split('Karaoke ')[1]).toBe(first);
});

test('while shots cross over, one caption stands in place of the other', () => {
  const talking = { ...clip, wordTimings: spoken('a b c d e') };
  const shots = [{ ...still, caption: 'one' }, { ...still, caption: 'two' }, talking, talking];
  const { captions } = buildRenderPlan(
    specOf([...shots, { ...still, caption: 'three' }], { transition: 'crossfade' }),
    lasting(0, 0, 2, 2, 0),
  );
  const ends = captions.map(({ end }) => end);
  expect(captions.every(({ start }, index) => start >= (ends[index - 1] ?? 0))).toBe(true);
  expect(captions.filter(({ style }) => style === 'caption')).toHaveLength(3);
});

test.each([
  ['a b c d e f g', ['a b c d e f g']],
  ['1 2 3 4 5 6 7 8', ['1 2 3 4', '5 6 7 8']],
  [
    'Donaudampfschifffahrtsgesellschaft is long',
    ['{\\fs76}Donaudampfschifffahrtsgesellschaft', 'is long'],
  ],
  [
    'このアプリを使えば、朝のルーティンが「十秒」で終わる',
    ['このアプリを使えば、', '朝のルーティンが', '「十秒」で終わる'],
  ],
  ['wow 🎉 {\\b1}bold 👩‍💻 ©', ['wow (/b1)bold ©']],
])('the caption "%s"', (caption, lines) => {
  const [line] = dialogue(specOf([{ ...still, caption }]));
  expect(line).toBe(`0:00:00.05,0:00:02.50,Caption ${lines.join('\\N')}`);
});

test('the end card names the app above its line', () => {
  const cta = { line: 'Get it on the App Store for free today', appName: 'Tide', seconds: 2 };
  expect(dialogue(specOf([still], { cta }))).toEqual([
    '0:00:02.50,0:00:04.50,Cta {\\pos(540,1075)}{\\fs92}Tide\\N{\\fs72}Get it on the App\\NStore for free today',
  ]);
});
