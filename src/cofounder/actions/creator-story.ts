/** An app's recurring AI creators, so that the co-founder can write their next episode. */

import type { ActionOf } from '#common/action-schemas.ts';
import type { Persona } from '#common/persona.ts';
import type { UgcClip } from '#common/ugc-clip.ts';
import { supabase } from '#server/database/client.ts';
import { loadOwnerApps } from '#server/owner-apps.ts';
import { buildsOf } from '#server/product-groups.ts';
import { listClips } from '#ugc/owner-clips.ts';
import { listReadyPersonas } from '#ugc/owner-personas.ts';
import { addIntegration } from './store-integrations.ts';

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

type Episode = Pick<UgcClip, 'episode' | 'title' | 'script' | 'scene'> & {
  status: UgcClip['status'] | 'proposed';
  /** The co-founder wrote it, and the owner hasn't decided on it yet. */
  isPending: boolean;
};

type Story = { persona: Persona; recent: readonly Episode[]; next: number };

/** Empty without a creator for the app. */
export async function loadUgcCofounderContext(ownerEmail: string, appId: string): Promise<string> {
  const builds = buildsOf(await loadOwnerApps(ownerEmail), appId).map(({ app_id }) => app_id);
  const ready = await listReadyPersonas(ownerEmail, [appId, ...builds]);
  // Its own come first: older ones of all apps would leave them no place.
  const personas = ready
    .toSorted((a, b) => Number(a.appId === null) - Number(b.appId === null))
    .slice(0, MOST_PERSONAS);
  if (personas.length === 0) return '';
  const stories = await Promise.all(personas.map((persona) => storyOf(ownerEmail, persona)));
  return [
    '## UGC persona (AI creator for this app)',
    "The owner runs a recurring AI creator who posts short, phone-shot videos about their life with the app. You write the creator's next episode as a `ugc_clip` action.",
    ...(stories.every(({ recent }) => recent.some(({ isPending }) => isPending))
      ? [
          "A clip you proposed earlier is still rendering or waiting for the owner's review — do not propose another this run.",
        ]
      : []),
    RULES,
    '',
    stories.map(personaBlock).join('\n\n'),
  ].join('\n');
}

async function storyOf(ownerEmail: string, persona: Persona): Promise<Story> {
  const [proposed, clips] = await Promise.all([
    listProposed(ownerEmail, persona.id),
    listClips(ownerEmail, persona.id),
  ]);
  const made = clips.slice(0, RECENT_CLIPS).map((clip) => ({
    ...clip,
    isPending:
      clip.source === 'cofounder' && (clip.status === 'generating' || clip.status === 'ready'),
  }));
  return { persona, recent: [...proposed, ...made], next: nextEpisodeOf(clips) };
}

/** By the briefings of all apps: a creator may post about each of them. */
async function listProposed(ownerEmail: string, personaId: string): Promise<Episode[]> {
  const { data } = await supabase
    .from('cofounder_actions')
    .select('payload')
    .eq('owner_email', ownerEmail)
    .eq('action_type', 'ugc_clip')
    .in('status', ['proposed', 'approved'])
    .order('created_at', { ascending: false })
    .overrideTypes<{ payload: ActionOf<'ugc_clip'> }>();
  return data
    .filter(({ payload }) => payload.personaId === personaId)
    .map(({ payload: { episode = null, title = '', script, scene = '' } }) => ({
      ...{ episode, title, script, scene },
      status: 'proposed',
      isPending: true,
    }));
}

const RULES = `Rules for \`ugc_clip\`:
- At most one per run, none for a creator with a [proposed] clip, and none when nothing new happened that is worth an episode.
- Go on from the last episodes, in the persona's voice and personality; never repeat a script.
- \`script\` is exactly what the persona says: first person, casual, at most 25 words (about 8 seconds), without hashtags, stage directions or emojis.
- \`scene\` is one sentence: where they are and what they do, framed for a phone camera in a real place.
- Tie the episode to something real from this run's data where you can (a new feature, a milestone, a theme of the reviews). Never claim numbers, results or promises that the data don't support.
- \`caption\` is for TikTok or Instagram and may carry 2 to 4 hashtags.
- Set \`episode\` to the next episode number below, and \`personaId\` and \`personaName\` exactly as listed.
- It is always gated: the owner approves before anything renders or posts.`;

function personaBlock({ persona, recent, next }: Story): string {
  const { id, name, bio, personality, voice, contentPillars, platforms, story } = persona;
  return [
    `### ${name} (personaId: ${id})`,
    bio && `Bio: ${bio}`,
    personality && `Personality: ${personality}`,
    voice && `Voice: ${voice}`,
    contentPillars.length > 0 && `Content pillars: ${contentPillars.join(', ')}`,
    platforms.length > 0 && `Platforms: ${platforms.join(', ')}`,
    story ? `Story so far:\n${story}` : 'Story so far: (none written yet — start it)',
    recent.length > 0
      ? `Recent clips (newest first):\n${recent.map(clipLine).join('\n')}`
      : 'Recent clips: none yet — this is episode 1.',
    `Next episode number: ${next}`,
  ]
    .filter(Boolean)
    .join('\n');
}

function clipLine({ episode, title, status, script, scene }: Episode): string {
  const name = `${episode ? `Ep ${episode}` : 'Clip'}${title && ` "${title}"`}`;
  return `- ${name} [${status}]: ${script}${scene && ` (scene: ${scene})`}`;
}
