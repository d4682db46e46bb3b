/** What planners ask beside the graph: personas, their look, and the pictures of other nodes. */

import { PLACEHOLDER_IMAGE } from '#common/media-models/costs.ts';
import type { Persona } from '#common/persona.ts';
import type { StudioGraphNode } from '#common/studio-graph.ts';
import { MediaJobError } from '#ugc/errors.ts';
import { falUrlFor, requireFalKey } from '../media-jobs.ts';
import { assetsOf } from '../media-library/assets.ts';
import { getPersona } from '../persona-records.ts';
import { uploadAsset } from '../sequence-sources.ts';
import { appScreenshotUrl, chosenAssetId } from '../sequence-spec.ts';
import type { StudioFile } from '../studio-files.ts';
import { nodeLabel } from '../studio-graph.ts';

export type NodeJobContext = {
  /** The run is only priced: nothing is uploaded, and what isn't there yet has a placeholder. */
  quote: boolean;
  persona: (id: string) => Promise<Persona | null>;
  /** Where the models can read the persona's look. */
  personaRefs: (persona: Persona) => Promise<string[]>;
  /** Null while the node has no picture to hand on. */
  imageOutputUrl: (source: StudioGraphNode, consumer: StudioGraphNode) => Promise<string | null>;
};

const MAX_LOOK_IMAGES = 6;

/** Each persona and look is asked for once, however many steps need it. */
export function createNodeJobContext({
  quote,
  personas,
  imageOutputUrl,
}: Pick<NodeJobContext, 'quote' | 'imageOutputUrl'> & {
  personas: {
    get: (id: string) => Promise<Persona | null>;
    referenceUrls: (persona: Persona) => Promise<string[]>;
  };
}): NodeJobContext {
  const found = new Map<string, Promise<Persona | null>>();
  const looks = new Map<string, Promise<string[]>>();
  return {
    quote,
    persona: (id) => found.getOrInsertComputed(id, personas.get),
    personaRefs: (persona) =>
      looks.getOrInsertComputed(persona.id, () => personas.referenceUrls(persona)),
    imageOutputUrl,
  };
}

export const localNodeJobContext = (file: StudioFile, quote: boolean): NodeJobContext =>
  createNodeJobContext({
    quote,
    personas: {
      get: async (id) => getPersona(id),
      referenceUrls: (persona) => personaReferenceUrls(persona, quote),
    },
    imageOutputUrl: (source, consumer) => imageOutputUrl(file, source, consumer, quote),
  });

/** In the place of an upload, and as different as the pictures are. */
const placeholderOf = (assetId: string) => `${PLACEHOLDER_IMAGE}?${assetId}`;

/** Pictures that were deleted from the library are left out. */
export async function personaReferenceUrls(
  { referenceAssetIds }: Persona,
  quote: boolean,
): Promise<string[]> {
  const assets = assetsOf(referenceAssetIds.slice(0, MAX_LOOK_IMAGES));
  if (quote) return assets.map(({ id }) => placeholderOf(id));
  const key = await requireFalKey();
  const urls: string[] = [];
  for (const { id } of assets) urls.push(await falUrlFor(id, key));
  return urls;
}

async function imageOutputUrl(
  file: StudioFile,
  node: StudioGraphNode,
  consumer: StudioGraphNode,
  quote: boolean,
): Promise<string | null> {
  const invalid = (what: string) =>
    new MediaJobError(`${nodeLabel(file.graph, node)}: ${what}`, 'STUDIO_INVALID');
  const uploaded = async (assetId: string) =>
    quote ? placeholderOf(assetId) : falUrlFor(assetId, await requireFalKey());
  switch (node.kind) {
    case 'image': {
      const assetId = chosenAssetId(node, file.nodeResults[node.id]);
      return assetId && uploaded(assetId);
    }
    case 'upload': {
      const { id, mimeType } = uploadAsset(file, node);
      if (mimeType.startsWith('image/')) return uploaded(id);
      throw invalid('this input needs a photo, not a video');
    }
    case 'app': {
      const url = appScreenshotUrl(node, consumer);
      if (url) return url;
      throw invalid('pick an app and a screenshot');
    }
    default:
      return null;
  }
}
