/** Which sources the chat's tools can read, looked up for every question. */

import { within } from '#common/within.ts';
import { optional } from '#server/optional.ts';
import { hasAnalytics } from './analytics-cloud-client.ts';
import type { AskToolContext } from './ask/types.ts';
import { hasAiVisibility } from './ask-tools-ai-visibility.ts';

/** No question waits longer for a service that is slow or gone. */
const PATIENCE_MS = 500;

/** Where nobody can tell, the tools are offered: they say themselves what is wrong. */
const unlessKnownMissing = async (what: string, known: Promise<boolean>): Promise<boolean> =>
  (await optional(what, true, within(PATIENCE_MS, known))) ?? true;

export async function knownSources(
  ownerEmail: string,
): Promise<Required<Pick<AskToolContext, 'hasAnalytics' | 'hasAiVisibility'>>> {
  const [isMeasured, isScanned] = await Promise.all([
    unlessKnownMissing('the source of analytics', hasAnalytics(ownerEmail)),
    unlessKnownMissing('the scans of AI assistants', hasAiVisibility(ownerEmail)),
  ]);
  return { hasAnalytics: isMeasured, hasAiVisibility: isScanned };
}
