/** Has the next episode of a creator's series made. The finished clip waits for the owner's review. */

import { errorMessage } from '#common/error-message.ts';
import { cofounderJobs } from '#server/jobs.ts';
import { CLIP_TASK } from '#server/owner-studio.ts';
import { MediaJobError } from '#ugc/errors.ts';
import { checkClip, failClip, insertClip } from '#ugc/owner-clips.ts';
import { getPersona } from '#ugc/owner-personas.ts';
import { nextEpisodeNumber } from '../creator-story.ts';
import { type ActionProvider, refusal } from '../executor-interface.ts';

export const UgcProvider: ActionProvider = {
  async execute(action, credentials) {
    if (action.type !== 'ugc_clip') {
      return refusal(`UgcProvider does not handle action type: ${action.type}`);
    }
    const ownerEmail = String(credentials.ownerEmail);
    const { personaId, personaName, title, script, scene, caption = '', rationale } = action;
    const persona = await getPersona(ownerEmail, personaId);
    if (!persona || persona.status === 'archived') {
      return refusal(`UGC persona "${personaName}" not found or archived.`, 'product');
    }
    const input = {
      ...{ script, caption, source: 'cofounder', metadata: { rationale } },
      ...(title && { title }),
      ...(scene && { scene }),
      // Briefings of other apps may have proposed one of the same number.
      episode: Math.max(action.episode ?? 1, await nextEpisodeNumber(ownerEmail, personaId)),
    };
    try {
      await checkClip(ownerEmail, persona, input);
      const clip = await insertClip(ownerEmail, persona, input);
      return await startRendering(ownerEmail, clip.id);
    } catch (error) {
      if (error instanceof MediaJobError) return refusal(error.message, 'product');
      throw error;
    }
  },
};

async function startRendering(ownerEmail: string, clipId: string) {
  try {
    await cofounderJobs().trigger(CLIP_TASK, { clipId, ownerEmail });
    const detail = 'The clip is being made. It then waits for your review under UGC.';
    return { success: true, externalId: clipId, detail } as const;
  } catch (error) {
    await failClip(clipId, 'Could not queue rendering');
    return refusal(`Could not start rendering: ${errorMessage(error)}`, 'transient');
  }
}
