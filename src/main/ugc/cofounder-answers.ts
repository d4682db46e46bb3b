/** What the co-founder asks of the studio on this machine. */

import type { MainProcessQuestions } from '#common/main-process-questions.ts';

type Options = Pick<MainProcessQuestions, 'accessToken'> & {
  /** Whether videos are made here. */
  isHere: () => boolean;
};

export function createStudioAnswers({
  accessToken,
  isHere,
}: Options): Pick<
  MainProcessQuestions,
  'ugcPersonas' | 'ugcClips' | 'ugcInsertClip' | 'ugcRenderClip'
> {
  /** Fails for anybody but the signed-in owner. */
  const check = ({ ownerEmail }: { ownerEmail: string }) => accessToken({ ownerEmail });
  return {
    async ugcPersonas(of) {
      await check(of);
      return isHere() ? (await import('./persona-records.ts')).listPersonas() : null;
    },
    async ugcClips(of) {
      await check(of);
      const { listClips, MOST_CLIPS } = await import('./clip-records.ts');
      return listClips({ personaId: of.personaId, limit: MOST_CLIPS });
    },
    async ugcInsertClip(of) {
      await check(of);
      // Refused now, the approval tells why.
      const { requireFalKey } = await import('./media-jobs.ts');
      await requireFalKey();
      const { insertClip } = await import('./clip-records.ts');
      return insertClip(of.clip);
    },
    async ugcRenderClip(of) {
      await check(of);
      const { renderClip } = await import('./persona-clips.ts');
      await renderClip(of.clipId);
    },
  };
}
