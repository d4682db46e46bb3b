/** The memory as a file: to keep, to read, or to bring in again. */

import type { MemoryFile, StoredEpisode, StoredFact } from '#common/api/memory.ts';

type ExportedMemory = {
  ownerEmail: string;
  /** Null for the whole memory. */
  appId: string | null;
  facts: readonly StoredFact[];
  episodes: readonly StoredEpisode[];
};

export function memoryFile(memory: ExportedMemory, format: 'json' | 'markdown'): MemoryFile {
  const now = new Date();
  const name = `cofounder-memory-${memory.appId ?? 'all'}-${now.getTime()}`;
  return format === 'markdown'
    ? {
        filename: `${name}.md`,
        contentType: 'text/markdown',
        content: toMarkdown(memory, now.toISOString()),
      }
    : {
        filename: `${name}.json`,
        contentType: 'application/json',
        content: JSON.stringify({ version: 1, exportedAt: now.toISOString(), ...memory }, null, 2),
      };
}

function toMarkdown({ ownerEmail, appId, facts, episodes }: ExportedMemory, time: string): string {
  const measured = episodes.filter((episode) => episode.observed_outcome);
  const scope = appId ? `app ${appId}` : 'all apps';
  return [
    '# Co-founder memory export',
    `_owner: ${ownerEmail} · ${scope} · generated ${time}_`,
    '',
    `## Facts (${facts.length})`,
    ...facts.map(
      ({ key, value, app_id }) =>
        `- **${key}** — ${value} _(${app_id ? `app ${app_id}` : 'global'})_`,
    ),
    '',
    `## Episodes with outcomes (${measured.length})`,
    ...measured.map(({ summary, observed_outcome }) => `- ${summary} → **${observed_outcome}**`),
  ].join('\n');
}
