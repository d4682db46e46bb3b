import { afterAll, beforeEach, expect, test } from 'vitest';
import type { ExternalAction } from '#common/action-schemas.ts';
import type { NewClip, UgcClip } from '#common/ugc-clip.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { setCofounderJobRunner } from '#server/jobs.ts';
import { setOwnerStudio } from '#server/owner-studio.ts';
import { personaFromRow } from '#ugc/persona.ts';
import { loadUgcCofounderContext } from './creator-story.ts';
import { UgcProvider } from './executors/ugc-clip.ts';

const { client, clear } = await testDatabase();
const ownerEmail = 'maya@lanternrow.example';

const persona = (id: string, row: object = {}) =>
  personaFromRow({ id, name: id, status: 'active', reference_asset_ids: ['a'], ...row });

const personas = [
  persona('Maya', { story: 'She learns to surf.', app_id: '7' }),
  persona('Faceless', { reference_asset_ids: [] }),
  persona('Leo'),
  persona('Third'),
  persona('Gone', { status: 'archived' }),
  persona('Elsewhere', { app_id: '8' }),
];

let clips: UgcClip[] = [];
let rendered: unknown[] = [];

const clip = (of: Partial<UgcClip>) =>
  ({ personaId: 'Maya', title: '', script: 'Hi', scene: '', status: 'ready', ...of }) as UgcClip;

beforeEach(async () => {
  await clear();
  clips = [];
  rendered = [];
  setOwnerStudio({
    ugcPersonas: async () => personas,
    ugcClips: async ({ personaId }) => clips.filter((one) => one.personaId === personaId),
    ugcInsertClip: async ({ clip: inserted }: { clip: NewClip }) => {
      clips.unshift({ ...inserted, id: 'new' } as UgcClip);
      return clips[0] as UgcClip;
    },
    ugcRenderClip: async () => undefined,
  });
  setCofounderJobRunner({
    kind: 'local',
    supports: () => true,
    trigger: async (...job) => ({ id: String(rendered.push(job)) }),
  });
});

afterAll(() => {
  setOwnerStudio(null);
  setCofounderJobRunner(null);
});

test('the two oldest creators of the app are told with what they last said', async () => {
  clips = [
    clip({ episode: 5, title: 'First wave', scene: 'On the beach' }),
    clip({ episode: null, script: 'Hello' }),
    clip({ episode: 2, source: 'cofounder', status: 'approved' }),
  ];
  const text = await loadUgcCofounderContext(ownerEmail, '7');
  expect(text.match(/^### .*$/gm)).toEqual([
    '### Maya (personaId: Maya)',
    '### Leo (personaId: Leo)',
  ]);
  expect(text).toContain(
    '- Ep 5 "First wave" [ready]: Hi (scene: On the beach)\n- Clip [ready]: Hello\n',
  );
  expect(text).toContain('Next episode number: 6');
  expect(text).not.toContain('do not propose another');
});

test('nobody proposes a clip while those of all creators still wait', async () => {
  const waiting = { source: 'cofounder', status: 'generating' } as const;
  clips = [clip(waiting)];
  expect(await loadUgcCofounderContext(ownerEmail, '7')).not.toContain('do not propose another');
  clips.push(clip({ ...waiting, personaId: 'Leo' }));
  expect(await loadUgcCofounderContext(ownerEmail, '7')).toContain('do not propose another');
});

test("a creator of all apps isn't asked for an episode by each app's briefing", async () => {
  const payload = { type: 'ugc_clip', personaId: 'Leo', script: 'Look!', episode: 1 };
  await client.from('cofounder_actions').insert({
    ...{ owner_email: ownerEmail, app_id: '7', fingerprint: 'a', status: 'proposed' },
    ...{ action_type: 'ugc_clip', payload },
  });
  clips = [clip({ personaId: 'Third', source: 'cofounder' })];
  const text = await loadUgcCofounderContext(ownerEmail, '9');
  expect(text).toContain('- Ep 1 [proposed]: Look!');
  expect(text).toContain('do not propose another');
});

test("an app's own creator comes before older ones of all apps", async () => {
  const text = await loadUgcCofounderContext(ownerEmail, '8');
  expect(text.match(/^### \w+/gm)).toEqual(['### Elsewhere', '### Leo']);
});

const approve = (action: object) =>
  UgcProvider.execute(
    { type: 'ugc_clip', personaId: 'Maya', personaName: 'Maya', ...action } as ExternalAction,
    { ownerEmail },
    {},
  );

test('an approved episode is numbered, stored and begun', async () => {
  clips = [clip({ episode: 3 })];
  const done = await approve({ script: 'I stood up!', rationale: 'A new release' });
  expect(done).toMatchObject({ success: true, externalId: 'new' });
  expect(clips[0]).toMatchObject({
    ...{ episode: 4, source: 'cofounder', status: 'generating', videoModelId: 'veo-3.1-fast' },
    metadata: { rationale: 'A new release' },
  });
  expect(rendered).toEqual([['ugc-clip-render', { clipId: 'new', ownerEmail }]]);
});

test.each([
  [{ personaId: 'Gone', personaName: 'Gone', script: 'Hi' }, 'UGC persona "Gone" not found'],
  [{ personaId: 'Faceless', script: 'Hi' }, "Pick the persona's look"],
  [{ script: 'x'.repeat(281) }, 'script is too long'],
])('what cannot be filmed is refused before anything is stored', async (action, reason) => {
  expect(await approve(action)).toMatchObject({
    ...{ success: false, errorKind: 'product' },
    error: expect.stringContaining(reason),
  });
  expect(clips).toEqual([]);
});
