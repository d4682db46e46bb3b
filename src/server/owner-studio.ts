/**
 * The way to the video studio on the owner's machine, whose creators and clips lie with the main process.
 * The hosted service has no such way: it keeps them in its own tables.
 */

import type { MainProcessQuestions } from '#common/main-process-questions.ts';
import { askMainProcess } from '#node/parent-process.ts';

type OwnerStudio = Pick<
  MainProcessQuestions,
  'ugcPersonas' | 'ugcClips' | 'ugcInsertClip' | 'ugcRenderClip'
>;

/** The task that makes a clip of `clipId`. */
export const CLIP_TASK = 'ugc-clip-render';

export const studioOfMainProcess: OwnerStudio = {
  ugcPersonas: (of) => askMainProcess('ugcPersonas', of),
  ugcClips: (of) => askMainProcess('ugcClips', of),
  ugcInsertClip: (of) => askMainProcess('ugcInsertClip', of),
  ugcRenderClip: (of) => askMainProcess('ugcRenderClip', of),
};

let source: OwnerStudio | null = null;

export function setOwnerStudio(next: OwnerStudio | null): void {
  source = next;
}

export const ownerStudio = (): OwnerStudio | null => source;
