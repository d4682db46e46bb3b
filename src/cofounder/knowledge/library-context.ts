/** Which documents of the library a prompt gets, within a budget of characters. */

import { AGENTS_MD_PATH, ALWAYS_ON_CHAR_BUDGET, RULES_CHAR_BUDGET } from '#common/api/documents.ts';
import { cutText } from '#common/short-text.ts';
import { optional } from '#server/optional.ts';
import type { DocumentMatch } from './document-rows.ts';
import { searchDocuments } from './documents.ts';

/** Characters of document text, unless said. */
const LIMITS = {
  /** Shared by all that were found. */
  retrievedTotal: 3600,
  retrievedPerDoc: 1200,
  /** A count. */
  maxRetrievedDocs: 4,
};

/** With less than this left, a further document would say nothing. */
const LEAST_USEFUL_CHARS = 400;
const MAX_THEME_CHARS = 600;
/** A question this long says by itself what it is about. */
const STANDALONE_QUESTION_CHARS = 40;
const MAX_OMITTED_TITLES = 6;

type LibraryDocument = { path: string; title: string | null; content: string };

type LibraryContextInput = {
  /** In the order of the library. */
  alwaysInject?: readonly LibraryDocument[];
  /** Best first. */
  retrieved?: readonly LibraryDocument[];
  agentsMd?: Pick<LibraryDocument, 'content'> | null;
  retrievedFor?: 'run' | 'question';
};

type RunThemeInput = {
  roadmapFocus?: string | null;
  activeGoals?: readonly { label?: string | null; metric: string }[];
  previousBriefing?: {
    headline?: string | null;
    /** The first of its prioritized actions. */
    requestedActions?: readonly string[];
  } | null;
};

/** What a run is about, as a query. */
export function buildRunTheme({
  roadmapFocus,
  activeGoals = [],
  previousBriefing,
}: RunThemeInput): string {
  return themeOf([
    roadmapFocus,
    ...activeGoals.map(({ label, metric }) => label || metric.replaceAll('_', ' ')),
    previousBriefing?.headline,
    ...(previousBriefing?.requestedActions ?? []).slice(0, 3),
  ]);
}

/** What a question is about; a short one takes its subject from the turns before it. */
export function buildAskTheme(question: string, earlierQuestions: readonly string[] = []): string {
  const asked = onOneLine(question);
  if (!asked) return '';
  if (asked.length >= STANDALONE_QUESTION_CHARS) return themeOf([asked]);
  const earlier = earlierQuestions.map(onOneLine).filter(Boolean);
  return themeOf([asked, ...earlier.slice(-2).reverse()]);
}

function themeOf(parts: readonly (string | null | undefined)[]): string {
  const texts = parts.map((part) => onOneLine(part ?? '')).filter(Boolean);
  return cutText(texts.join(' · '), MAX_THEME_CHARS);
}

const onOneLine = (text: string) => text.replace(/\s+/g, ' ').trim();

/** Never fails: a run or a turn goes on without documents. */
export async function retrieveLibrary(options: {
  ownerEmail: string;
  appId: string | null;
  theme: string;
  excludePaths?: ReadonlySet<string>;
  limit?: number;
}): Promise<DocumentMatch[]> {
  const { ownerEmail, appId, theme, excludePaths = new Set(), limit = 4 } = options;
  if (!theme.trim()) return [];
  const search = searchDocuments(ownerEmail, appId, theme, limit + excludePaths.size);
  const found = await optional('documents on the subject', [], search);
  return found.filter(({ path }) => !excludePaths.has(path)).slice(0, limit);
}

/** The prompt's blocks, after two line breaks, or nothing. */
export function formatLibraryContextForContext({
  alwaysInject = [],
  retrieved = [],
  agentsMd,
  retrievedFor = 'run',
}: LibraryContextInput): string {
  const injectedPaths = new Set(alwaysInject.map(({ path }) => path));
  const found = retrieved.filter(({ path }) => !injectedPaths.has(path));
  const documents = [businessContext(alwaysInject), retrievedDocuments(found, retrievedFor)];
  const blocks = documents.filter(Boolean);
  if (blocks.length === 0) return '';
  const rules = truncateAtHeading(agentsMd?.content ?? '', RULES_CHAR_BUDGET);
  if (rules.text) {
    blocks.unshift(
      `## Workspace rules (AGENTS.md)\n${rules.text}${missingOf(AGENTS_MD_PATH, rules)}`,
    );
  }
  return `\n\n${blocks.join('\n\n')}`;
}

const hasContent = ({ content }: LibraryDocument) => content.trim() !== '';

function businessContext(documents: readonly LibraryDocument[]): string {
  const written = documents.filter(hasContent);
  const budget = Math.floor(ALWAYS_ON_CHAR_BUDGET / written.length);
  const sections = written.flatMap((document) => {
    const { path, title } = document;
    const isTold = !title || title.toLowerCase() === path.toLowerCase();
    const cut = truncateAtHeading(document.content, budget);
    return cut.text ? sectionOf(path, isTold ? null : title, cut) : [];
  });
  if (sections.length === 0) return '';
  return `## Business context
Written by the founder. This is the canonical description of the business —
when it disagrees with something you inferred from store data, it wins.

${sections.join('\n\n')}`;
}

function retrievedDocuments(
  documents: readonly LibraryDocument[],
  retrievedFor: 'run' | 'question',
): string {
  const sections: string[] = [];
  let left = LIMITS.retrievedTotal;
  for (const { path, title, content } of documents
    .filter(hasContent)
    .slice(0, LIMITS.maxRetrievedDocs)) {
    if (left < LEAST_USEFUL_CHARS) break;
    const cut = truncateAtHeading(content, Math.min(LIMITS.retrievedPerDoc, left));
    if (!cut.text) continue;
    left -= cut.text.length;
    sections.push(sectionOf(path, title, cut));
  }
  if (sections.length === 0) return '';
  const subject = retrievedFor === 'run' ? "today's focus" : 'what was just asked';
  return `## From the workspace library
Retrieved because it looked related to ${subject}. Use what fits;
ignore what does not. Search the rest with search_documents.

${sections.join('\n\n')}`;
}

type CutText = {
  text: string;
  isCut: boolean;
  /** The titles of the headings that were left out. */
  omitted: string[];
};

const sectionOf = (path: string, title: string | null, cut: CutText) =>
  `### ${title ? `${path} — ${title}` : path}\n\n${cut.text}${missingOf(path, cut)}`;

function missingOf(path: string, { isCut, omitted }: CutText): string {
  if (!isCut) return '';
  const titles = omitted.slice(0, MAX_OMITTED_TITLES).join(', ');
  const others = omitted.length - MAX_OMITTED_TITLES;
  const more = others > 0 ? `, +${others} more` : '';
  const sections = titles && ` Omitted sections: ${titles}${more}.`;
  return `\n\n_(Truncated for length.${sections} Use read_document("${path}") if you need ${titles ? 'them' : 'the rest'}.)_`;
}

/** Cuts before a heading where there is one, so that no section is left half told. */
export function truncateAtHeading(content: string, budget: number): CutText {
  const whole = content.trim();
  if (whole.length <= budget) return { text: whole, isCut: false, omitted: [] };
  const headings = [...whole.matchAll(/^#{1,6}[ \t]+(\S.*)$/gm)].map((match) => ({
    position: match.index,
    title: (match[1] ?? '').trim(),
  }));
  const cutPoint = headings.findLast(({ position }) => position > 0 && position <= budget);
  const text = whole.slice(0, cutPoint?.position ?? endOfWords(whole, budget)).trimEnd();
  const from = cutPoint?.position ?? text.length;
  return {
    text,
    isCut: true,
    omitted: headings.filter(({ position }) => position >= from).map(({ title }) => title),
  };
}

/** The end of a paragraph or a word in the second half of the budget. */
function endOfWords(text: string, budget: number): number {
  const beginning = cutText(text, budget);
  const ends = [beginning.lastIndexOf('\n\n'), beginning.lastIndexOf(' ')];
  return ends.find((end) => end > budget / 2) ?? beginning.length;
}
