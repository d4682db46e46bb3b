/** What the owner has written down about a specialist's field. */

import type { SpecialistAgentId } from '#common/cofounder-preferences.ts';
import { cutText } from '#common/short-text.ts';
import { getDocument, listDocuments } from '../../../knowledge/documents.ts';
import { SPECIALIST_AGENT_DEPARTMENTS } from '../../../preferences/specialist-registry.ts';

const DOCUMENTS = 3;
const EXCERPT_CHARS = 900;

/** Empty without any; private ones stay private. */
export async function describeOwnDocuments(
  ownerEmail: string,
  appId: string,
  agentId: SpecialistAgentId,
): Promise<string> {
  const departments = SPECIALIST_AGENT_DEPARTMENTS[agentId];
  const listed = await Promise.all(
    departments.map((department) => listDocuments(ownerEmail, { appId, department })),
  );
  const newest = listed
    .flat()
    .filter(({ size }) => size > 0)
    .sort((one, other) => other.updatedAt.localeCompare(one.updatedAt))
    .slice(0, DOCUMENTS);
  const documents = await Promise.all(newest.map(({ path }) => getDocument(ownerEmail, path)));
  const texts = documents.flatMap((document) =>
    document?.content.trim()
      ? `### ${[document.path, document.title].filter(Boolean).join(' — ')}\n${excerpt(document.content)}`
      : [],
  );
  if (texts.length === 0) return '';
  return `## The owner's documents (${departments.join(', ')})
The owner wrote them about your field: trust them over your own assumptions, and name the path of one that you rely on.

${texts.join('\n\n')}`;
}

/** Up to the end of a paragraph, if that leaves enough. */
export function excerpt(content: string): string {
  const text = content.trim();
  if (text.length <= EXCERPT_CHARS) return text;
  const cut = cutText(text, EXCERPT_CHARS);
  const paragraphEnd = cut.lastIndexOf('\n\n');
  const shown = paragraphEnd > EXCERPT_CHARS / 2 ? cut.slice(0, paragraphEnd) : cut;
  return `${shown.trimEnd()}\n\n_(truncated)_`;
}
