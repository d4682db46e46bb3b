/** An app's recurring AI creators, so that the co-founder can write their next episode. */

import type { Persona } from '#common/persona.ts';
import type { UgcClip } from '#common/ugc-clip.ts';
import { listClips } from '#ugc/owner-clips.ts';
import { listReadyPersonas } from '#ugc/owner-personas.ts';
import { addIntegration } from '../actions/store-integrations.ts';

const MOST_PERSONAS = 2;
const RECENT_CLIPS = 6;

/** Once somebody can be filmed, the co-founder may propose clips. False while nobody can. */
export async function ensureUgcIntegration(ownerEmail: string): Promise<boolean> {
  const ready = await listReadyPersonas(ownerEmail);
  if (ready.length > 0) await addIntegration(ownerEmail, 'ugc');
  return ready.length > 0;
}

const nextEpisodeOf = (clips: readonly UgcClip[]): number =>
  Math.max(0, ...clips.map(({ episode }) => episode ?? 0)) + 1;

export const nextEpisodeNumber = async (ownerEmail: string, personaId: string): Promise<number> =>
  nextEpisodeOf(await listClips(ownerEmail, personaId));

/** Empty without a creator for the app. */
export async function loadUgcCofounderContext(ownerEmail: string, appId: string): Promise<string> {
  const personas = (await listReadyPersonas(ownerEmail, appId)).slice(0, MOST_PERSONAS);
  if (personas.length === 0) return '';
  const stories = await Promise.all(
    personas.map(async (persona) => ({ persona, clips: await listClips(ownerEmail, persona.id) })),
  );
  return [
    '## UGC persona (AI creator for this app)',
    "The owner runs a recurring AI creator who posts short, phone-shot videos about their life with the app. You write the creator's next episode as a `ugc_clip` action.",
    ...(stories.every(({ clips }) => isPending(clips))
      ? [
          "A clip you proposed earlier is still rendering or waiting for the owner's review — do not propose another this run.",
        ]
      : []),
    RULES,
    '',
    stories.map(({ persona, clips }) => personaBlock(persona, clips)).join('\n\n'),
  ].join('\n');
}

const isPending = (clips: readonly UgcClip[]): boolean =>
  clips
    .slice(0, RECENT_CLIPS)
    .some(
      ({ source, status }) =>
        source === 'cofounder' && (status === 'generating' || status === 'ready'),
    );

const RULES = `Rules for \`ugc_clip\`:
- At most one per run, and none when nothing new happened that is worth an episode.
- Go on from the last episodes, in the persona's voice and personality; never repeat a script.
- \`script\` is exactly what the persona says: first person, casual, at most 25 words (about 8 seconds), without hashtags, stage directions or emojis.
- \`scene\` is one sentence: where they are and what they do, framed for a phone camera in a real place.
- Tie the episode to something real from this run's data where you can (a new feature, a milestone, a theme of the reviews). Never claim numbers, results or promises that the data don't support.
- \`caption\` is for TikTok or Instagram and may carry 2 to 4 hashtags.
- Set \`episode\` to the next episode number below, and \`personaId\` and \`personaName\` exactly as listed.
- It is always gated: the owner approves before anything renders or posts.`;

function personaBlock(persona: Persona, clips: readonly UgcClip[]): string {
  const { id, name, bio, personality, voice, contentPillars, platforms, story } = persona;
  const recent = clips.slice(0, RECENT_CLIPS).map(clipLine);
  return [
    `### ${name} (personaId: ${id})`,
    bio && `Bio: ${bio}`,
    personality && `Personality: ${personality}`,
    voice && `Voice: ${voice}`,
    contentPillars.length > 0 && `Content pillars: ${contentPillars.join(', ')}`,
    platforms.length > 0 && `Platforms: ${platforms.join(', ')}`,
    story ? `Story so far:\n${story}` : 'Story so far: (none written yet — start it)',
    recent.length > 0
      ? `Recent clips (newest first):\n${recent.join('\n')}`
      : 'Recent clips: none yet — this is episode 1.',
    `Next episode number: ${nextEpisodeOf(clips)}`,
  ]
    .filter(Boolean)
    .join('\n');
}

function clipLine({ episode, title, status, script, scene }: UgcClip): string {
  const name = `${episode ? `Ep ${episode}` : 'Clip'}${title && ` "${title}"`}`;
  return `- ${name} [${status}]: ${script}${scene && ` (scene: ${scene})`}`;
}
