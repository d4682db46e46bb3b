import { expect, test } from 'vitest';
import {
  buildCreatorLock,
  type PersonaInput,
  personaFromRow,
  personaInputToRow,
} from './persona.ts';

test.each([
  [{ name: 'x'.repeat(61) }, 'INVALID_NAME'],
  [{ name: '  ' }, 'INVALID_NAME'],
  [{ status: 'paused' }, 'INVALID_STATUS'],
  [{ story: 'x'.repeat(4001) }, 'FIELD_TOO_LONG'],
  [{ voiceId: 'nobody' }, 'INVALID_VOICE'],
  [{ name: '', status: 'paused' }, 'INVALID_NAME'],
] satisfies [PersonaInput, string][])('%o is refused', (input, code) => {
  expect(() => personaInputToRow(input)).toThrow(expect.objectContaining({ code, status: 400 }));
});

test('an input sets its own columns alone, cleaned', () => {
  expect(
    personaInputToRow({
      name: `  ${'x'.repeat(60)} `,
      appId: '',
      voiceId: ' Rachel ',
      style: { camera: '', wardrobe: 'x'.repeat(500), shoes: 'red' },
      signatureDetails: ['gold  hoops', ' ', 'gold hoops', ...'abcdefghijklm'],
      lane: ' ',
    }),
  ).toEqual({
    name: 'x'.repeat(60),
    app_id: null,
    voice_id: 'Rachel',
    style: { wardrobe: 'x'.repeat(300) },
    signature_details: ['gold hoops', ...'abcdefghijk'],
    lane: null,
  });
});

test('the lock falls back to what is known of the creator', () => {
  const lock = buildCreatorLock(
    personaFromRow({ name: 'Mia', appearance: 'x'.repeat(700), never_change: [' '] }),
  );
  expect(lock.identity_lock).toEqual({ appearance: 'x'.repeat(600) });
  expect(lock.never_change).toEqual(['face', 'hair', 'signature details', 'skin texture']);
  expect(lock.camera_habits).toMatchObject({ distance: "arm's length" });

  const known = personaFromRow({
    appearance: 'tall',
    identity: { bodyBuild: 'slim', eyes: ' ', shoes: 'red' },
    camera_habits: { distance: 'close' },
  });
  expect(buildCreatorLock(known)).toMatchObject({
    creator: 'the creator',
    identity_lock: { body_build: 'slim' },
    camera_habits: { distance: 'close', height: 'slightly above eye level' },
  });
});
