import { writeFileSync } from 'node:fs';
import type { Instance } from '../e2e/harness.ts';
export const turn = async (to: string) => { writeFileSync('/tmp/clock-' + (process.env.CLOCK ?? 'h8'), to + '\n'); await new Promise((r) => setTimeout(r, 12000)); };
export const sleep = (ms: number) => new Promise((r) => setTimeout(r, ms));
export const studio = (get: () => Instance) => async (method: string, path: string, body?: object): Promise<any> => {
  const reply: any = await get().call('ugcLocalRequest' as never, ...([{ method, path: `/v1/${path}`, ...(body && { body }) }] as never));
  if (reply.status >= 400 || reply.error) return { refused: reply.error ?? reply.status };
  return reply.data;
};
/** fal's public prices, by my own reckoning. */
export function price({ endpoint, input }: { endpoint: string; input: any }, seconds = 0): number {
  const n = Number(input.num_images ?? 1);
  if (endpoint.includes('nano-banana')) return 0.039 * n;
  if (endpoint.includes('seedream')) return 0.04 * n;
  const d = Number.parseInt(input.duration ?? '0', 10);
  if (endpoint.includes('veo3.1/fast')) return d * (input.generate_audio === false ? 0.1 : 0.15);
  if (endpoint.includes('veo3.1/reference')) return d * (input.generate_audio === false ? 0.2 : 0.4);
  if (endpoint.includes('kling-video/v2.5')) return d * 0.07;
  if (endpoint.includes('ai-avatar/v2/standard')) return seconds * 0.0562;
  if (endpoint.includes('ai-avatar/v2/pro')) return seconds * 0.115;
  if (endpoint.includes('omnihuman')) return seconds * 0.16;
  if (endpoint.includes('lipsync')) return seconds * 0.05;
  if (endpoint.includes('tts')) return (input.text.length / 1000) * 0.1;
  if (endpoint.includes('lyria')) return 0.1;
  if (endpoint.includes('stable-audio')) return 0.2;
  return NaN;
}
