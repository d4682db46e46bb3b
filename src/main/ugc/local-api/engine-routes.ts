import type { UgcLocalStatus } from '#bridge/ugc.ts';
import { listMediaModels } from '#common/media-models/catalogue.ts';
import { ugcDeps } from '../deps.ts';
import { ffmpegInfo } from '../encoder.ts';
import { mediaDir } from '../media-library/assets.ts';
import { listElevenLabsVoices } from '../speech.ts';
import type { UgcRoutes } from './route-table.ts';

async function localStatus(): Promise<UgcLocalStatus> {
  const { keys, binaries } = ugcDeps();
  const [fal, elevenLabs, { ffmpegPath }] = await Promise.all([
    keys.fal(),
    keys.elevenLabs(),
    binaries(),
  ]);
  return {
    falKey: fal !== null,
    elevenLabsKey: elevenLabs !== null,
    ffmpeg: await ffmpegInfo(ffmpegPath),
    mediaDir: mediaDir(),
  };
}

export const engineRoutes = {
  'GET ugc/local/status': localStatus,

  'GET ugc/local/voices': async () => {
    const apiKey = await ugcDeps().keys.elevenLabs();
    return { voices: apiKey ? await listElevenLabsVoices(apiKey) : [] };
  },

  'GET media/models': () => ({ models: listMediaModels({ withUsd: true }) }),
} satisfies Partial<UgcRoutes>;
