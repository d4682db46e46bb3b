import { expect, test } from 'vitest';
import { buildCreatorLock, personaFromRow } from './persona.ts';
import {
  mergeShots,
  negativesFor,
  renderPromptSpec,
  sanitizeShot,
  stillPrompt,
  talkingVideoPrompt,
} from './prompt-specs.ts';

test.each([
  ['a text', {}],
  [[], {}],
  [{ location: { room: ' ' }, motionBeats: [' '] }, {}],
  [{ productPlacement: { visible: false } }, { productPlacement: { visible: false } }],
  [{ action: ' turns \n around ' }, { action: 'turns around' }],
])('the shot of %o', (raw, shot) => {
  expect(sanitizeShot(raw)).toEqual(shot);
});

test('earlier shots win, member by member', () => {
  const beats = [...'abcdefgh'];
  expect(
    mergeShots([
      { location: { room: 'kitchen' }, motionBeats: ['nods', 'smiles'] },
      { location: { room: 'office', light: 'lamp' }, action: 'waves', motionBeats: beats },
    ]),
  ).toEqual({
    location: { room: 'kitchen', light: 'lamp' },
    action: 'waves',
    motionBeats: ['nods', 'smiles', ...'abcdef'],
  });
});

test('a missing detail is named once', () => {
  const lock = buildCreatorLock(personaFromRow({ signature_details: ['jewelry', 'scar'] }));
  const negatives = negativesFor(lock);
  expect(negatives.filter((negative) => negative === 'missing jewelry')).toHaveLength(1);
  expect(negatives.at(-1)).toBe('missing scar');
});

test('a photo is described by its scene, and without one by a usual moment', () => {
  const photo = (shot: object, direction = '') =>
    JSON.parse(stillPrompt({ persona: null, shot, direction })).direction;
  expect(photo({}, 'at the beach')).toBe('at the beach');
  expect(photo({})).toBe('A candid everyday moment at home.');
  expect(photo({ action: 'waves' })).toBeUndefined();
});

test('a long prompt is shortened around the line that is spoken', () => {
  const persona = personaFromRow({ name: 'Mia', appearance: 'x'.repeat(600) });
  const script = 'word '.repeat(90).trim();
  const prompt = talkingVideoPrompt({ persona, shot: {}, direction: 'y'.repeat(3000), script });
  expect(prompt.length).toBeLessThanOrEqual(3800);
  expect(JSON.parse(prompt).dialogue).toBe(script);

  const tiny = renderPromptSpec({ task: 'z'.repeat(900), dialogue: script, negatives: [] }, 200);
  expect(tiny).toMatch(/^\{"task":"z{99}…","dialogue":"word/);
  expect(tiny.length).toBeLessThanOrEqual(200);
});
