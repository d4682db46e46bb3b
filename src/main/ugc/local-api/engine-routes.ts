import type { studioEngineRoutes } from '#common/api/ugc.ts';
import type { UgcLocalStatus } from '#common/ugc.ts';
import { ugcDeps } from '../deps.ts';
import { ffmpegInfo } from '../encoder.ts';
import { mediaDir } from '../media-library/assets.ts';
import { listElevenLabsVoices } from '../speech.ts';
import type { StudioHandlers } from './route-table.ts';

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

export const engine: StudioHandlers<typeof studioEngineRoutes> = {
  getStatus: localStatus,

  listVoices: async () => {
    const apiKey = await ugcDeps().keys.elevenLabs();
    return { voices: apiKey ? await listElevenLabsVoices(apiKey) : [] };
  },
};
