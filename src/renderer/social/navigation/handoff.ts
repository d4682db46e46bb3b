/** What another area passes to the next compose page. */

import type { SocialMediaAsset } from '#common/social.ts';

type ComposeHandoff = {
  media: SocialMediaAsset[];
  caption?: string;
  /** It is to go out at a time, not at once. */
  isPlanned?: boolean;
};

let pending: ComposeHandoff | null = null;

export function setComposeHandoff(handoff: ComposeHandoff): void {
  pending = handoff;
}

/** Whoever takes it leaves nothing for the next. */
export function takeComposeHandoff(): ComposeHandoff | null {
  const handoff = pending;
  pending = null;
  return handoff;
}
