/** The bot's commands that take a while to learn something; each says first that it has begun. */

import type { SourceAudit } from '#common/api/knowledge-sources.ts';
import { errorMessage } from '#common/error-message.ts';
import { auditKnowledgeSource } from '../knowledge/sources/source-audit.ts';
import { ingestKnowledge, listSources } from '../knowledge/sources/sources.ts';
import { runReflection } from '../memory/reflection.ts';
import { pickCurrentApp } from './telegram-apps.ts';

export type Say = (text: string) => Promise<unknown>;

const MAX_CHANGES = 8;

const MARKS: Readonly<Record<SourceAudit['changes'][number]['type'], string>> = {
  contradicts: '❌',
  update: '✏️',
  supports: '✅',
  gap: '➕',
};

export async function reflectNow(ownerEmail: string, say: Say): Promise<string> {
  await say('🧠 Reflecting on recent outcomes…');
  const appId = await pickCurrentApp(ownerEmail);
  const { status, error, ...found } = await runReflection({ ownerEmail, appId });
  if (status === 'failed') return `Reflection failed: ${error}`;
  return [
    '✅ Reflection done.',
    `Episodes read: ${found.episodesRead}`,
    `New facts: ${found.factsCreated}`,
    `Refined: ${found.factsPromoted}`,
    ...(found.notes ? [`Notes: ${found.notes}`] : []),
  ].join('\n');
}

export async function saveSource(ownerEmail: string, given: string, say: Say): Promise<string> {
  if (!given) {
    return 'Usage: /ingest <url or text>\nExample: /ingest https://example.com/an-article-worth-keeping';
  }
  const isLink = /^https?:\/\/\S+$/i.test(given);
  await say(isLink ? '📥 Reading that link…' : '📥 Ingesting…');
  try {
    const { source, alreadyIngested, facts, summary } = await ingestKnowledge({
      ownerEmail,
      appId: await pickCurrentApp(ownerEmail),
      trust: 'owner',
      ...(isLink ? { kind: 'url', url: given } : { kind: 'text', text: given }),
    });
    if (alreadyIngested) return 'I already had that one saved — nothing new to learn.';
    const count = `Saved ${facts.length} fact${facts.length === 1 ? '' : 's'} to memory`;
    return [
      source.title ? `✅ Saved: ${source.title}.` : '✅ Saved.',
      ...(summary ? [summary] : []),
      '',
      facts.length > 0
        ? `${count} (edit or remove them in the vault):`
        : 'No durable facts stood out.',
      ...facts.map(({ key, value }) => `• ${key}: ${value}`),
      '',
      'Run /audit to check it against your current playbook.',
    ].join('\n');
  } catch (error) {
    return `Ingest failed: ${errorMessage(error)}`;
  }
}

export async function auditNewestSource(ownerEmail: string, say: Say): Promise<string> {
  const saved = await listSources(ownerEmail);
  const newest = saved.find(({ status }) => status === 'ingested');
  if (!newest) return 'Nothing to audit yet — save something first with /ingest.';
  await say(`🔎 Auditing "${newest.title ?? 'your note'}" against your playbook…`);
  try {
    const { audit } = await auditKnowledgeSource({ ownerEmail, sourceId: newest.id });
    const changes = audit.changes
      .slice(0, MAX_CHANGES)
      .map(({ type, existingFactKey: key, detail }) =>
        [MARKS[type], key && `${key}:`, detail].filter(Boolean).join(' '),
      );
    const verdict = audit.verdict === 'holds' ? '✅ Holds up' : '⚠️ Needs changes';
    return [verdict, audit.summary, ...(changes.length > 0 ? ['', ...changes] : [])].join('\n');
  } catch (error) {
    return `Audit failed: ${errorMessage(error)}`;
  }
}
