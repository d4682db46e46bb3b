/** What the owner has in Notion. */

import {
  type IngestResult,
  MAX_SOURCE_CHARS,
  type NotionPageSummary,
} from '#common/api/knowledge-sources.ts';
import {
  linesOfNotionPage,
  readNotionRecord,
  searchNotion,
  titleOfPage,
} from '#integrations/notion.ts';
import { loadConnectedAccount } from '#server/connected-account.ts';

/** Raises what the owner has to do where there is none. */
export async function notionToken(ownerEmail: string): Promise<string> {
  const account = await loadConnectedAccount(ownerEmail, 'notion');
  if (!account) {
    throw new Error("Notion isn't connected. Connect it from the integrations page first.");
  }
  const { token, accessToken } = account.credentials;
  const found = token || accessToken;
  if (!found) throw new Error('Notion integration has no access token — reconnect it.');
  return String(found);
}

/** Most recently edited first. */
export async function listNotionPages(
  ownerEmail: string,
  { query, limit }: { query: string; limit: number },
): Promise<NotionPageSummary[]> {
  const token = await notionToken(ownerEmail);
  const pages = await searchNotion(token, { kind: 'page', query, limit });
  return pages.map((page) => ({
    id: String(page.id),
    title: titleOfPage(page) || 'Untitled Notion page',
    url: page.url ? String(page.url) : null,
    lastEditedAt: page.last_edited_time ? String(page.last_edited_time) : null,
  }));
}

type NotionPage = { title: string; url: string | null; text: string };

/** Of a longer page its beginning. */
export async function readNotionPage(token: string, pageId: string): Promise<NotionPage> {
  const page = await readNotionRecord(token, pageId);
  let text = '';
  for await (const line of linesOfNotionPage(token, pageId)) {
    text += `${line}\n`;
    if (text.length >= MAX_SOURCE_CHARS) break;
  }
  return { title: titleOfPage(page), url: page.url ? String(page.url) : null, text: text.trim() };
}

type NotionIngest = {
  ownerEmail: string;
  appId: string | null;
  pageId: string;
  title: string | null;
};

export async function ingestNotionPage({
  pageId,
  title,
  ...owned
}: NotionIngest): Promise<IngestResult> {
  const page = await readNotionPage(await notionToken(owned.ownerEmail), pageId);
  if (!page.text) throw new Error('That Notion page has no readable text.');
  const { url, text } = page;
  const given = { title: title || page.title || null, url, text };
  const { ingestKnowledge } = await import('./sources/sources.ts');
  return ingestKnowledge({ ...owned, ...given, kind: 'note', trust: 'owner' });
}
