/** Which data a question may bring along, and how an "@" in it chooses them. */

import type { LocalChatAppContext } from '#bridge/local-chat.ts';
import { parseStorePlatform, platformLabel } from '#common/store-platform.ts';
import { appTitle, type UserApp } from '#renderer/data/user-apps.ts';
import type { Attachment } from './conversation.ts';

export type AttachmentOption = {
  value: string;
  label: string;
  /** Null for what belongs to no app. */
  app: UserApp | null;
};

const ALL_DATA: AttachmentOption = { value: 'all', label: 'All local data', app: null };

/** Every build of every app: each store has figures of its own. */
export const attachmentOptions = (apps: readonly UserApp[]): AttachmentOption[] => [
  ...apps.map((app) => ({ value: app.id, label: appTitle(app), app })),
  ALL_DATA,
];

export const attachmentOf = ({ app }: AttachmentOption): Attachment => ({
  app: app && appContextFor(app),
});

export function appContextFor(app: UserApp): LocalChatAppContext {
  const storeId = app.store_app_id || String(app.app_id);
  const isGoogle = parseStorePlatform(app.platform) === 'google' || storeId.includes('.');
  return {
    rowId: app.id,
    appName: appTitle(app),
    platform: isGoogle ? 'google' : 'apple',
    appStoreId: isGoogle ? null : storeId,
    packageName: isGoogle ? storeId : null,
    bundleId: app.bundle_id,
  };
}

export type Mention = { start: number; end: number; query: string };

/** The word before the caret, where it begins with an "@". */
export function mentionAt(text: string, caret: number): Mention | null {
  const found = /(?:^|\s)@([^\s@]*)$/.exec(text.slice(0, caret));
  if (!found) return null;
  const query = found[1] ?? '';
  return { start: caret - query.length - 1, end: caret, query };
}

export function matchingOptions(
  options: readonly AttachmentOption[],
  { query }: Mention,
): AttachmentOption[] {
  const typed = query.toLowerCase();
  return options.filter(({ label, app }) => {
    const store = app ? platformLabel(parseStorePlatform(app.platform)) : '';
    return `${label} ${store}`.toLowerCase().includes(typed);
  });
}

export type TypedText = { text: string; caret: number };

export const withoutMention = (text: string, { start, end }: Mention): TypedText => ({
  text: text.slice(0, start) + text.slice(end).replace(/^\s/, ''),
  caret: start,
});

/** Null inside a mention, which is open already. */
export function withMentionTrigger(text: string, caret: number, end: number): TypedText | null {
  if (mentionAt(text, caret)) return null;
  const before = text.slice(0, caret);
  const trigger = before === '' || /\s$/.test(before) ? '@' : ' @';
  return { text: before + trigger + text.slice(end), caret: caret + trigger.length };
}
