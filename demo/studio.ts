/** What the company's owner has made in the video studio so far: two creators, a clip and an idea. */

import { randomUUID } from 'node:crypto';
import type { StudioNodeKind } from '#common/studio-graph.ts';
import { prepareImageJob } from '#ugc/media-models/prepare.ts';
import type { Company } from './company.ts';
import { clip, photo } from './made-up-media.ts';

const CREATORS = [
  {
    name: 'Nora',
    bio: 'Lives by the sea and plans her mornings around the tide.',
    personality: 'Dry humour, never in a hurry.',
    appearance: 'Long brown hair, freckles, late twenties.',
    voiceId: 'Sarah',
  },
  {
    name: 'Jonas',
    bio: 'Tries every app that promises him an hour a day.',
    personality: 'Curious, quick to laugh.',
    appearance: 'Short blonde hair, mid thirties.',
    voiceId: 'George',
  },
] as const;

const SCRIPT = 'I check one thing before I leave the house now, and it is not the weather.';
const SCENE = 'In the hallway with a surfboard, jacket half on';

/** Uses the studio's own ways, so that everything is as it would have made it. */
export async function fillStudio({ apps: [app] }: Company): Promise<void> {
  const { listPersonas } = await import('../src/main/ugc/persona-records.ts');
  if (listPersonas().length > 0) return;
  const { createPersona, setPersonaReferences } = await import('../src/main/ugc/personas.ts');
  const { storeBytes } = await import('../src/main/ugc/media-library/storing.ts');
  const { createJob, updateJob } = await import('../src/main/ugc/job-records.ts');
  const { assetFilePath } = await import('../src/main/ugc/media-library/assets.ts');
  const drawn = async (name: string, folderId: string | null, size: [number, number]) => {
    const [width, height] = size;
    const prompt = `{"creator":"${name}"} ${CREATORS.find((one) => one.name === name)?.appearance}`;
    const picture = await photo({ width, height, prompt, scene: randomUUID() }, []);
    return storeBytes(picture, 'image/png', { folderId, name: `${name} photo` });
  };
  const personas = [];
  for (const creator of CREATORS) {
    const { id, folderId } = createPersona({ ...creator, appId: app?.appleId });
    const looks = [];
    for (let left = 3; left > 0; left -= 1) {
      looks.push(await drawn(creator.name, folderId, [704, 880]));
    }
    const { appearance: prompt } = creator;
    const job = createJob(prepareImageJob({ modelId: 'nano-banana', prompt, count: 3 }), {
      ...{ folderId, personaId: id, source: 'persona', metadata: { purpose: 'look' } },
    });
    updateJob(job.id, {
      status: 'completed',
      output_asset_ids_json: JSON.stringify(looks.map((look) => look.id)),
      completed_at: new Date().toISOString(),
    });
    personas.push(
      setPersonaReferences(
        id,
        looks.map((look) => look.id),
      ),
    );
  }
  const [nora] = personas;
  if (!nora || !app) return;

  const { insertStudioFile, requireStudioFile, setNodeResult } = await import(
    '../src/main/ugc/studio-files.ts'
  );
  const { templateGraph } = await import('../src/main/ugc/template-graphs.ts');
  const { handOver } = await import('../src/main/ugc/review-hand-over.ts');
  const still = await drawn(nora.name, nora.folderId, [576, 1024]);
  const video = await storeBytes(
    await clip({
      ...{ image: assetFilePath(still), seconds: 6, isWide: false, hasSound: true, line: SCRIPT },
    }),
    'video/mp4',
    { folderId: nora.folderId, name: 'The tide' },
  );
  const graph = templateGraph('talking-clip', nora.id);
  for (const { kind, data } of graph.nodes) {
    if (kind === 'text') data.text = data.role === 'script' ? SCRIPT : SCENE;
  }
  const file = insertStudioFile({ name: 'The tide', graph, templateId: 'talking-clip' });
  const runId = randomUUID();
  const finish = (kind: StudioNodeKind, result: object, thumbnail: string | null = null) => {
    const node = graph.nodes.find((one) => one.kind === kind);
    const done = { ...result, status: 'completed', runId, updatedAt: new Date().toISOString() };
    if (node) setNodeResult(file.id, node.id, done as never, thumbnail);
    return node;
  };
  finish('image', { assetIds: [still.id], costUsd: 0.039 }, still.id);
  finish('video', { assetIds: [video.id], costUsd: 0.9 }, video.id);
  const output = graph.nodes.find((one) => one.kind === 'output');
  if (output) {
    finish('output', handOver({ file: requireStudioFile(file.id), runId, node: output }));
  }

  const idea = templateGraph('pov-tutorial', nora.id);
  insertStudioFile({ name: `${app.name} in ten seconds`, graph: idea, templateId: 'pov-tutorial' });
}
