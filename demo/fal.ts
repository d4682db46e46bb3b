/**
 * fal: its queue, its storage and the models that the studio calls. Like the real one it takes any job,
 * and refuses bad input only in the result.
 */

import { randomUUID } from 'node:crypto';
import type { HttpBindings } from '@hono/node-server';
import { Hono } from 'hono';
import { asArray, asText, type LooseRecord } from '#common/loose-values.ts';
import { addressVariables } from '#node/service-addresses.ts';
import { alignmentOf, clip, music, photo, secondsOf, speech, spokenClip } from './made-up-media.ts';
import { type DemoService, startService } from './service.ts';

export type FalService = DemoService & {
  /** Points the real client here. */
  variables: Record<string, string>;
  apiKey: string;
  /** Every job, in order. */
  jobs: { endpoint: string; input: LooseRecord }[];
};

type StoredFile = { bytes: Buffer; contentType: string };
type Job = { asked: number; result: Promise<LooseRecord>; isDone: boolean };

class Refusal extends Error {
  readonly field: string;

  constructor(field: string, message: string) {
    super(message);
    this.field = field;
  }
}

/** A job takes at least `jobMs`. */
export async function startFal({ jobMs = 0 } = {}): Promise<FalService> {
  const apiKey = 'fal-4b1c7e90-lantern-row:5d2f8a6be1';
  const files = new Map<string, StoredFile>();
  const jobs = new Map<string, Job>();
  const asked: FalService['jobs'] = [];
  let address = '';

  const keep = (bytes: Buffer, contentType: string, extension: string) => {
    const name = `${randomUUID()}.${extension}`;
    files.set(name, { bytes, contentType });
    return { url: `${address}/files/${name}`, content_type: contentType, file_size: bytes.length };
  };

  const app = new Hono<{ Bindings: HttpBindings }>();
  app.get('/files/:name', (c) => {
    const file = files.get(c.req.param('name'));
    if (!file) return c.notFound();
    return c.body(new Uint8Array(file.bytes), 200, { 'content-type': file.contentType });
  });
  app.put('/uploads/:name', async (c) => {
    const name = c.req.param('name');
    const expected = files.get(name)?.contentType;
    if (expected === undefined || expected !== c.req.header('content-type')) {
      return c.text('SignatureDoesNotMatch', 403);
    }
    files.set(name, { bytes: Buffer.from(await c.req.arrayBuffer()), contentType: expected });
    return c.body(null, 200);
  });
  app.use(async (c, next) => {
    if (c.req.header('authorization') === `Key ${apiKey}`) return next();
    return c.json({ detail: 'No user found for Key ID and Secret' }, 401);
  });
  app.post('/storage/upload/initiate', async (c) => {
    const { content_type: contentType, file_name: fileName } = (await c.req.json()) as {
      content_type: string;
      file_name: string;
    };
    const name = `${randomUUID()}${/\.\w+$/.exec(fileName)?.[0] ?? ''}`;
    files.set(name, { bytes: Buffer.alloc(0), contentType });
    return c.json({
      upload_url: `${address}/uploads/${name}`,
      file_url: `${address}/files/${name}`,
    });
  });
  app.get('/requests/:id/status', (c) => {
    const job = jobs.get(c.req.param('id'));
    if (!job) return c.json({ detail: 'Request not found' }, 404);
    if (job.isDone) return c.json({ status: 'COMPLETED' });
    job.asked += 1;
    return job.asked === 1
      ? c.json({ status: 'IN_QUEUE', queue_position: 0 }, 202)
      : c.json({ status: 'IN_PROGRESS' }, 202);
  });
  app.get('/requests/:id', async (c) => {
    const job = jobs.get(c.req.param('id'));
    if (!job?.isDone) return c.json({ detail: 'Request is still in progress' }, 400);
    try {
      return c.json(await job.result);
    } catch (error) {
      if (!(error instanceof Refusal)) return c.json({ detail: String(error) }, 500);
      const wrong = { loc: ['body', error.field], msg: error.message, type: 'value_error' };
      return c.json({ detail: [wrong] }, 422);
    }
  });
  app.post('*', async (c) => {
    const endpoint = c.req.path.slice(1);
    const model = MODELS[endpoint];
    if (!model) return c.json({ detail: `Application "${endpoint}" not found` }, 404);
    const input = (await c.req.json()) as LooseRecord;
    asked.push({ endpoint, input });
    const id = randomUUID();
    const pace = new Promise((resolve) => setTimeout(resolve, jobMs));
    const job: Job = { asked: 0, isDone: false, result: model(input, keep) };
    const done = () => {
      job.isDone = true;
    };
    Promise.all([job.result, pace]).then(done, done);
    jobs.set(id, job);
    const place = `${address}/requests/${id}`;
    return c.json({
      ...{ request_id: id, response_url: place, queue_position: 0 },
      ...{ status_url: `${place}/status`, cancel_url: `${place}/cancel` },
    });
  });
  const service = await startService(app, (status) => ({ detail: `status ${status}` }));
  ({ address } = service);
  return {
    ...service,
    ...{ apiKey, jobs: asked },
    variables: addressVariables({ fal: address, 'fal-storage': address }),
  };
}

type Keep = (bytes: Buffer, contentType: string, extension: string) => LooseRecord;
type Model = (input: LooseRecord, keep: Keep) => Promise<LooseRecord>;

function text(input: LooseRecord, field: string): string {
  const value = asText(input[field]);
  if (!value) throw new Refusal(field, 'Field required');
  return value;
}

function oneOf<Choice extends string>(
  input: LooseRecord,
  field: string,
  choices: readonly Choice[],
): Choice {
  const choice = choices.find((one) => one === input[field]);
  if (choice) return choice;
  throw new Refusal(field, `Input should be ${choices.map((one) => `'${one}'`).join(' or ')}`);
}

function addresses(input: LooseRecord, field: string, most: number): string[] {
  const list = asArray(input[field]).map(String);
  if (list.length === 0) throw new Refusal(field, 'Field required');
  if (list.length > most) throw new Refusal(field, `At most ${most} images are allowed`);
  return list;
}

const SIZES = {
  '9:16': [576, 1024],
  '16:9': [1024, 576],
  '1:1': [768, 768],
  '4:5': [704, 880],
  portrait_16_9: [576, 1024],
  landscape_16_9: [1024, 576],
  square_hd: [768, 768],
  portrait_4_3: [660, 880],
} as const;

const images =
  (sizeField: 'aspect_ratio' | 'image_size', isEdit: boolean): Model =>
  async (input, keep) => {
    const prompt = text(input, 'prompt');
    const references = isEdit ? addresses(input, 'image_urls', 10) : [];
    const choices = Object.keys(SIZES).filter(
      (size) => size.includes(':') === (sizeField === 'aspect_ratio'),
    );
    const [width, height] = SIZES[oneOf(input, sizeField, choices) as keyof typeof SIZES];
    const scenes = Array.from({ length: Number(input.num_images ?? 1) }, () => randomUUID());
    const made = await Promise.all(
      scenes.map((scene) => photo({ width, height, prompt, scene }, references)),
    );
    return { images: made.map((file) => keep(file, 'image/png', 'png')), description: '' };
  };

/** What the prompt has them say. */
const dialogueIn = (prompt: string) => /"dialogue":"((?:[^"\\]|\\.)*)"/.exec(prompt)?.[1] ?? null;

const veo =
  (imageField: 'image_url' | 'image_urls', durations: readonly string[]): Model =>
  async (input, keep) => {
    const prompt = text(input, 'prompt');
    const image =
      imageField === 'image_url' ? text(input, imageField) : addresses(input, imageField, 3)[0];
    const seconds = Number.parseInt(oneOf(input, 'duration', durations), 10);
    oneOf(input, 'resolution', ['720p', '1080p']);
    const isWide = oneOf(input, 'aspect_ratio', ['9:16', '16:9']) === '16:9';
    const hasSound = input.generate_audio !== false;
    const shot = { image: image ?? '', seconds, isWide, hasSound, line: dialogueIn(prompt) };
    return { video: keep(await clip(shot), 'video/mp4', 'mp4') };
  };

const silentClip =
  (durations: readonly string[]): Model =>
  async (input, keep) => {
    text(input, 'prompt');
    const seconds = Number(oneOf(input, 'duration', durations));
    const isWide = input.aspect_ratio === '16:9';
    const shot = { image: text(input, 'image_url'), seconds, isWide, hasSound: false, line: null };
    return { video: keep(await clip(shot), 'video/mp4', 'mp4') };
  };

const avatar: Model = async (input, keep) => {
  const video = await spokenClip(text(input, 'image_url'), false, text(input, 'audio_url'));
  const duration = await secondsOf(video);
  if (input.resolution === '1080p' && duration > 30) {
    throw new Refusal('audio_url', 'Audio must be under 30s long for 1080p generation');
  }
  return { video: keep(video, 'video/mp4', 'mp4'), duration };
};

const MODELS: Readonly<Record<string, Model>> = {
  'fal-ai/nano-banana': images('aspect_ratio', false),
  'fal-ai/nano-banana/edit': images('aspect_ratio', true),
  'fal-ai/bytedance/seedream/v4.5/text-to-image': images('image_size', false),
  'fal-ai/bytedance/seedream/v4.5/edit': images('image_size', true),
  'fal-ai/veo3.1/fast/image-to-video': veo('image_url', ['4s', '6s', '8s']),
  'fal-ai/veo3.1/reference-to-video': veo('image_urls', ['8s']),
  'fal-ai/kling-video/v2.5-turbo/pro/image-to-video': silentClip(['5', '10']),
  'fal-ai/bytedance/seedance/v1/pro/image-to-video': silentClip(
    Array.from({ length: 11 }, (_, at) => String(at + 2)),
  ),
  'fal-ai/kling-video/ai-avatar/v2/standard': avatar,
  'fal-ai/kling-video/ai-avatar/v2/pro': avatar,
  'fal-ai/bytedance/omnihuman/v1.5': avatar,
  'fal-ai/sync-lipsync/v2': async (input, keep) => {
    const video = await spokenClip(text(input, 'video_url'), true, text(input, 'audio_url'));
    return { video: keep(video, 'video/mp4', 'mp4') };
  },
  'fal-ai/elevenlabs/tts/multilingual-v2': async (input, keep) => {
    const line = text(input, 'text');
    const audio = await speech(line);
    return {
      audio: keep(audio, 'audio/mpeg', 'mp3'),
      ...(input.timestamps === true && {
        timestamps: [alignmentOf(line, await secondsOf(audio))],
      }),
    };
  },
  'fal-ai/lyria2': async (input, keep) => {
    text(input, 'prompt');
    return { audio: keep(await music(30), 'audio/wav', 'wav') };
  },
  'fal-ai/stable-audio-25/text-to-audio': async (input, keep) => {
    text(input, 'prompt');
    return { audio: keep(await music(Number(input.seconds_total ?? 190)), 'audio/wav', 'wav') };
  },
};
