/** ElevenLabs with the owner's account: some stock voices, called as it calls them, and a clone. */

import type { HttpBindings } from '@hono/node-server';
import { Hono } from 'hono';
import { addressVariables } from '#node/service-addresses.ts';
import { alignmentOf, secondsOf, speech } from './made-up-media.ts';
import { type DemoService, startService } from './service.ts';

export type ElevenLabsService = DemoService & {
  /** Points the real client here. */
  variables: Record<string, string>;
  apiKey: string;
};

const voice = (voice_id: string, name: string, category = 'premade') => ({
  ...{ voice_id, name, category },
  ...{ description: null, preview_url: null },
});

const VOICES = [
  voice('JBFqnCBsd6RMkjVDRZzb', 'George - Warm, Captivating Storyteller'),
  voice('EXAVITQu4vr4xnSDxMaL', 'Sarah - Mature, Reassuring, Confident'),
  voice('FGY2WhTYpPnrIDTdsKH5', 'Laura - Enthusiast, Quirky Attitude'),
  voice('mL4dqvXkSsW2nRtPaYb7', 'Maya, recorded at home', 'cloned'),
];

const refusal = (status: string, message: string) => ({ detail: { status, message } });

export async function startElevenLabs(): Promise<ElevenLabsService> {
  const apiKey = 'sk_lanternrow0123456789abcdef';
  const app = new Hono<{ Bindings: HttpBindings }>();
  app.use(async (c, next) => {
    if (c.req.header('xi-api-key') === apiKey) return next();
    return c.json(refusal('invalid_api_key', 'Invalid API key'), 401);
  });
  app.get('/v1/voices', (c) => c.json({ voices: VOICES }));
  app.post('/v1/text-to-speech/:voice/with-timestamps', async (c) => {
    if (!VOICES.some((one) => one.voice_id === c.req.param('voice'))) {
      return c.json(refusal('voice_not_found', 'A voice with that ID was not found.'), 404);
    }
    const { text } = (await c.req.json()) as { text: string };
    const audio = await speech(text);
    const alignment = alignmentOf(text, await secondsOf(audio));
    return c.json({ audio_base64: audio.toString('base64'), alignment });
  });
  const service = await startService(app, (status) => refusal('error', `status ${status}`));
  return { ...service, apiKey, variables: addressVariables({ elevenlabs: service.address }) };
}
