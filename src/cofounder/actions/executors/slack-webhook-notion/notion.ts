/** Puts pages into the Notion database that the owner picked. */

import { marked, type Token } from 'marked';
import type { NotionDatabase } from '#common/api/integrations.ts';
import { inChunks } from '#common/chunks.ts';
import { isoDay } from '#common/days.ts';
import { errorMessage } from '#common/error-message.ts';
import { asArray, fieldsOf, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { ServiceError } from '#common/service-error.ts';
import { cutText } from '#common/short-text.ts';
import { askNotion, searchNotion, wordsOf } from '#integrations/notion.ts';
import {
  type ActionExecutionResult,
  type ActionProvider,
  refusal,
  WRITE_TIMEOUT_MS,
} from '../../executor-interface.ts';

const NOTION_DATABASE_MISSING_ERROR =
  'Notion: no target database — pick one in Launchmate → Integrations → Notion.';

const MAX_TITLE_CHARS = 200;
/** Of one request. */
const MAX_BLOCKS = 100;
/** Of one piece of text, where an emoji counts twice, and the pieces of one line. */
const MAX_TEXT_CHARS = 1000;
const MAX_TEXTS = 100;

export const NotionProvider: ActionProvider = {
  async execute(action, { token, accessToken }, { databaseId }) {
    if (action.type !== 'notion_page') {
      return refusal(`NotionProvider does not handle: ${action.type}`);
    }
    const key = token || accessToken;
    if (!key) {
      const error = 'Notion: not connected — reconnect it from Settings → Integrations.';
      return refusal(error, 'config');
    }
    if (!databaseId) return refusal(NOTION_DATABASE_MISSING_ERROR, 'config');
    const { title, bodyMarkdown } = action;
    const place = { token: String(key), databaseId: String(databaseId) };
    return createNotionPage({ ...place, title, bodyMarkdown });
  },
};

/** The owner picks one of them. */
const MOST_DATABASES = 1000;

/** Those that the owner shared with the integration, the last edited first. */
export async function listNotionDatabases(
  token: string,
  { limit = MOST_DATABASES, query = '' }: { limit?: number; query?: string } = {},
): Promise<NotionDatabase[]> {
  const found = await searchNotion(token, { kind: 'data_source', query, limit });
  return found.map(({ id, title, url, parent }) => ({
    id: String(id),
    databaseId: trimmedText(fieldsOf(parent).database_id),
    title: wordsOf(title) || 'Untitled database',
    url: url ? String(url) : null,
  }));
}

export async function createNotionPage({
  token,
  databaseId,
  title,
  bodyMarkdown,
  appId,
  headline,
}: {
  token: string;
  databaseId: string;
  title: string;
  bodyMarkdown: string;
  appId?: string;
  headline?: string;
}): Promise<ActionExecutionResult> {
  const source = await findDataSource(token, databaseId);
  if (!source) {
    return refusal(
      'Notion: database not found — share it with the Orvanta integration or pick another one in Settings → Integrations → Notion.',
      'config',
    );
  }
  const types = new Map(
    Object.entries(fieldsOf(source.properties)).map(([name, one]) => [name, fieldsOf(one).type]),
  );
  const titleName = [...types].find(([, type]) => type === 'title')?.[0];
  if (titleName === undefined) {
    return refusal('Notion: the selected database has no title property');
  }
  const texts = { App: appId, Headline: headline && cutText(headline, MAX_TITLE_CHARS) };
  const properties: LooseRecord = {
    [titleName]: { title: [plain(cutText(title, MAX_TITLE_CHARS))] },
  };
  for (const [name, text] of Object.entries(texts)) {
    if (text && types.get(name) === 'rich_text') properties[name] = { rich_text: [plain(text)] };
  }
  if (types.get('Date') === 'date') properties.Date = { date: { start: isoDay(Date.now()) } };
  const [beginning = [], ...others] = inChunks(markdownToNotionBlocks(bodyMarkdown), MAX_BLOCKS);
  const { id } = await askNotion(token, '/pages', {
    method: 'POST',
    timeoutMs: WRITE_TIMEOUT_MS,
    body: {
      parent: { type: 'data_source_id', data_source_id: source.id },
      properties,
      children: beginning,
    },
  });
  const page = { success: true, externalId: String(id) } as const;
  try {
    for (const children of others) {
      await askNotion(token, `/blocks/${encodeURIComponent(String(id))}/children`, {
        method: 'PATCH',
        timeoutMs: WRITE_TIMEOUT_MS,
        body: { children },
      });
    }
  } catch (error) {
    // Another try would make a second page.
    return { ...page, detail: `The page lacks its end: ${errorMessage(error)}` };
  }
  return page;
}

/** Null for one that isn't there, or isn't shared. Older settings name the database: its first one is meant. */
async function findDataSource(token: string, id: string): Promise<LooseRecord | null> {
  const read = async (path: string) => {
    try {
      return await askNotion(token, path);
    } catch (error) {
      if (error instanceof ServiceError && error.kind === 'not_found') return null;
      throw error;
    }
  };
  const source = await read(`/data_sources/${encodeURIComponent(id)}`);
  if (source) return source;
  const database = await read(`/databases/${encodeURIComponent(id)}`);
  const [first] = asArray(database?.data_sources).map(fieldsOf);
  return first ? read(`/data_sources/${encodeURIComponent(String(first.id))}`) : null;
}

const LINE_TYPES = [
  ['### ', 'heading_3'],
  ['## ', 'heading_2'],
  ['# ', 'heading_1'],
  ['- ', 'bulleted_list_item'],
  ['* ', 'bulleted_list_item'],
] as const;

/** A block each line that isn't blank. */
function markdownToNotionBlocks(markdown: string): LooseRecord[] {
  const lines = markdown.split('\n').map((line) => line.trim());
  return lines.filter(Boolean).map((line) => {
    const [mark, type] = LINE_TYPES.find(([start]) => line.startsWith(start)) ?? ['', 'paragraph'];
    return {
      object: 'block',
      type,
      [type]: { rich_text: parseRichText(line.slice(mark.length)) },
    };
  });
}

type Style = { bold?: true; italic?: true; strikethrough?: true; code?: true };

const plain = (content: string, annotations: Style = {}, url?: string) => ({
  type: 'text',
  text: { content, ...(url && { link: { url } }) },
  annotations,
});

const STYLES: Readonly<Record<string, Style>> = {
  strong: { bold: true },
  em: { italic: true },
  del: { strikethrough: true },
  codespan: { code: true },
};

function parseRichText(line: string): LooseRecord[] {
  const texts = textsOf(marked.Lexer.lexInline(line), {});
  return texts.length > 0 ? texts.slice(0, MAX_TEXTS) : [plain(line)];
}

function textsOf(tokens: readonly Token[], style: Style, url?: string): LooseRecord[] {
  return tokens.flatMap((token) => {
    const own = { ...style, ...STYLES[token.type] };
    // Notion refuses addresses of any other kind.
    const link = token.type === 'link' && /^https?:/.test(token.href) ? String(token.href) : url;
    if ('tokens' in token && token.tokens) return textsOf(token.tokens, own, link);
    const text = 'text' in token ? String(token.text) : token.raw;
    const pieces = text.match(new RegExp(`.{1,${MAX_TEXT_CHARS}}`, 'gsu')) ?? [];
    return pieces.map((piece) => plain(piece, own, link));
  });
}
