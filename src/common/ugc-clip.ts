/** A persona's talking video, from its request to its review. */

import type { LooseRecord } from '#common/loose-values.ts';

export type ClipStatus = 'generating' | 'ready' | 'approved' | 'rejected' | 'failed';

/** A video begins with a still of the persona in the scene, or is made from the look itself. */
export type ClipPipeline = 'still_then_video' | 'reference_video';

export type UgcClip = {
  id: string;
  ownerEmail: string;
  personaId: string;
  status: ClipStatus;
  title: string;
  /** What the persona says. */
  script: string;
  /** Where the persona is and what they do. */
  scene: string;
  /** For the post. */
  caption: string;
  pipeline: ClipPipeline;
  /** "sequence-render" for a final edit that was sent to review. */
  videoModelId: string;
  durationSec: number;
  aspectRatio: string;
  stillJobId: string | null;
  videoJobId: string | null;
  stillAssetId: string | null;
  videoAssetId: string | null;
  /** Its place in the persona's story. */
  episode: number | null;
  scheduledFor: string | null;
  socialPostId: string | null;
  source: string;
  error: string | null;
  /**
   * `approval`; `studioFileId`, `nodeId`, `sourceNodeId` and `runId` of a clip that a studio run
   * made; `regeneratedByRunId`; `speechJobId` of one in the persona's own voice; `rationale`.
   */
  metadata: LooseRecord;
  createdAt: string;
  updatedAt: string;
};

const AI_NOTICE = 'Made with AI.';

/** What its post begins with. Whoever approves a clip confirms that the post will say how it was made. */
export const postCaptionOf = ({ caption }: Pick<UgcClip, 'caption'>): string =>
  caption.includes(AI_NOTICE) ? caption : `${caption}\n\n${AI_NOTICE}`.trim();

export type NewClip = Omit<UgcClip, 'id' | 'ownerEmail' | 'createdAt' | 'updatedAt'>;

/** What a clip begins with, before anything of it is made. */
export const UNMADE_CLIP = {
  status: 'generating',
  stillJobId: null,
  videoJobId: null,
  stillAssetId: null,
  videoAssetId: null,
  scheduledFor: null,
  socialPostId: null,
  error: null,
} as const satisfies Partial<NewClip>;

/** What one asks for; only the script has to be there. */
export type ClipRequest = {
  script: string;
  title?: string;
  scene?: string;
  caption?: string;
  pipeline?: ClipPipeline;
  videoModelId?: string;
  durationSec?: number;
  aspectRatio?: string;
};
