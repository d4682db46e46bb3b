/** What handlers read from a request alike. */

import { bodyLimit } from 'hono/body-limit';
import { asArray } from '#common/loose-values.ts';
import { cutText, storableText } from '#common/short-text.ts';
import { roleAtLeast, type WorkspaceRole } from '#common/workspace-roles.ts';
import { roleRequired } from '#server/auth/workspace.ts';
import { config } from '#server/config/config.ts';
import { error, type Reply, type ServerContext } from '#server/http.ts';

const DEFAULT_LIMIT = 20;
const MAX_LIMIT = 100;

/** The page of a list that a request asks for. */
export function pageOf({ limit, offset }: { limit?: unknown; offset?: unknown }): {
  limit: number;
  offset: number;
} {
  return {
    limit: Math.min(wholeNumber(limit) ?? DEFAULT_LIMIT, MAX_LIMIT),
    offset: wholeNumber(offset) ?? 0,
  };
}

/** How many rows a request asks for: the usual number when it doesn't say, never more than `most`. */
export const limitOf = (asked: unknown, usual: number, most: number): number =>
  Math.min(Math.max(Math.trunc(Number(asked)) || usual, 1), most);

const wholeNumber = (value: unknown): number | null =>
  /^\d{1,9}$/.test(String(value)) ? Number(value) : null;

/** The owner whom the request acts for. */
export const ownerOf = (c: ServerContext): string => c.get('orvantaWebUser').email;

/**
 * The apps whose rows the request may read and change, by every identifier; null means all of them. A
 * member's seat can be limited to some apps, and a request that names one of them may still list all
 * rows, or name a row of another app by its id.
 */
export function appsOfSeat(c: ServerContext): readonly string[] | null {
  return c.get('workspace').storeAppIds;
}

/** Whether a row with this `app_id` lies within the caller's seat. */
export function isAppOfSeat(c: ServerContext, appId: unknown): boolean {
  return appsOfSeat(c)?.includes(String(appId)) ?? true;
}

/** Also what belongs to the whole company, which every member may read. */
export function isReadableBySeat(c: ServerContext, appId: string | null): boolean {
  return appId === null || isAppOfSeat(c, appId);
}

const SEAT_FORBIDDEN = [
  'WORKSPACE_APP_FORBIDDEN',
  "Your seat in this workspace is limited to specific apps, so you can't change this.",
  403,
] as const;

export const refuseSeat = (c: ServerContext) => error(c, ...SEAT_FORBIDDEN);

/** The same, to be thrown. */
export const seatRefusal = () => refusal(...SEAT_FORBIDDEN);

export const refuseMissing = (c: ServerContext, message: string) =>
  error(c, 'MISSING_PARAM', message, 400);

/** For reads that need more than a viewer's role; null when the caller has it. */
export function refuseBelow(c: ServerContext, minimum: WorkspaceRole): Reply<never> | null {
  const { role } = c.get('workspace');
  if (roleAtLeast(role, minimum)) return null;
  return error(c, 'WORKSPACE_ROLE_REQUIRED', roleRequired(role, minimum), 403);
}

/** Where others reach this server: without a configured address the one by which it was called. */
export const ownAddress = (c: ServerContext): string =>
  config.oauth.baseUrl.replace(/\/$/, '') || new URL(c.req.url).origin;

const MAX_TEXT_CHARS = 4000;
const MAX_ENTRIES = 50;
const MAX_ENTRY_CHARS = 500;

/** What a person typed into a field; null when nothing is left of it. */
export function profileText(value: unknown, maxChars = MAX_TEXT_CHARS): string | null {
  const text = typeof value === 'string' || typeof value === 'number' ? String(value) : '';
  return cutText(storableText(text).trim(), maxChars) || null;
}

/** Empty for what is no list. */
export function profileList(
  value: unknown,
  maxEntries = MAX_ENTRIES,
  maxEntryChars = MAX_ENTRY_CHARS,
): string[] {
  return asArray(value)
    .flatMap((entry) => profileText(entry, maxEntryChars) ?? [])
    .slice(0, maxEntries);
}

const KNOWLEDGE_FILE_MB = 2;

/** Borders and further fields of the form. */
const FORM_BYTES = 64 * 1024;

export const knowledgeFileUpload = (c: ServerContext) => fileUpload(c, KNOWLEDGE_FILE_MB);

/** The one uploaded file, held in memory, and the form's other fields. */
export async function fileUpload(
  c: ServerContext,
  maxMb: number,
): Promise<{ file: File | null; fields: Record<string, string> }> {
  const maxBytes = maxMb * 2 ** 20;
  const refuseTooLarge = () => {
    throw refusal('FILE_TOO_LARGE', `The file is larger than ${maxMb} MB.`, 413);
  };
  const entries: [string, File | string][] = [];
  const limit = bodyLimit({ maxSize: maxBytes + FORM_BYTES, onError: refuseTooLarge });
  await limit(c, async () => {
    const form = await c.req.formData().catch(() => {
      throw refusal('INVALID_FORM', 'Send the file as a multipart form.', 400);
    });
    entries.push(...form);
  });
  const files = entries.map(([, value]) => value).filter((value) => value instanceof File);
  if (files.length > 1) throw refusal('TOO_MANY_FILES', 'Upload one file at a time.', 400);
  const [file = null] = files;
  if (file && file.size > maxBytes) refuseTooLarge();
  const fields = entries.filter((entry): entry is [string, string] => typeof entry[1] === 'string');
  return { file, fields: Object.fromEntries(fields) };
}

/** Thrown by a handler, it is the answer. */
export const refusal = (code: string, message: string, status: number) =>
  Object.assign(new Error(message), { code, status });

/** In place of what isn't there: `found ?? missing('Run')`. */
export function missing(what: string): never {
  throw refusal('NOT_FOUND', `${what} not found`, 404);
}
