/** Where a document may lie in the library, and what it is when nobody says. */

import { AGENTS_MD_PATH, BUSINESS_CONTEXT_PATH, DEPARTMENTS } from '#common/api/documents.ts';
import { cutText } from '#common/short-text.ts';

const MAX_SEGMENTS = 6;
const MAX_SEGMENT_CHARS = 120;
const MAX_PATH_CHARS = 400;
const MAX_TITLE_CHARS = 200;

/** The one form of a path, or null for what is none. */
export function normalizeDocumentPath(text: string): string | null {
  const segments = text
    .replaceAll('\\', '/')
    .split('/')
    .map((segment) => segment.trim())
    .filter((segment) => segment && segment !== '.');
  const isRefused = (segment: string) => segment === '..' || segment.length > MAX_SEGMENT_CHARS;
  if (segments.length === 0 || segments.length > MAX_SEGMENTS || segments.some(isRefused)) {
    return null;
  }
  const path = segments.join('/');
  const withEnding = /\.mdx?$/i.test(path) ? path : `${path}.md`;
  return withEnding.length > MAX_PATH_CHARS ? null : withEnding;
}

export function defaultKind(path: string): string {
  if (path === AGENTS_MD_PATH) return 'agents_md';
  return path === BUSINESS_CONTEXT_PATH ? 'business_context' : 'document';
}

export function defaultDepartment(path: string): string | null {
  const [folder] = path.split('/', 1);
  return DEPARTMENTS.find((department) => department === folder) ?? null;
}

export function defaultTitle(path: string, content: string): string {
  const heading = /^# +(\S.*)$/m.exec(content)?.[1]?.trim();
  if (heading) return cutText(heading, MAX_TITLE_CHARS);
  const fileName = path.split('/').at(-1) ?? path;
  return fileName.replace(/\.md$/i, '').replace(/[-_]/g, ' ');
}
