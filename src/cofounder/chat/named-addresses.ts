/**
 * Which web addresses a conversation has brought up. A text from outside may tell the model to write
 * figures into an address and to open it; an address that the model made up itself is never opened.
 */

import type { ModelMessage } from 'ai';
import { domainMatches } from '#common/domains.ts';
import { asArray, fieldsOf } from '#common/loose-values.ts';

/** With or without a scheme: people write addresses as they say them. */
const ADDRESS = /(?:https?:\/\/)?(?:[\p{L}\p{N}-]+\.)+\p{L}{2,}(?::\d+)?(?:[/?][^\s"'`<>\\|]*)?/giu;

/** Whether the owner or a tool's result has named the page, or one below it. */
export function isNamedAddress(url: string, messages: readonly ModelMessage[]): boolean {
  const wanted = plain(url);
  return [...namedIn(messages)].some(
    (named) => named === wanted || named.startsWith(`${wanted}/`) || named.startsWith(`${wanted}?`),
  );
}

/** More pages of one site stand in a text that somebody else wrote to the owner. */
const MAX_TYPED = 2;

/** Whether the owner named this very page. Others of its host may be anybody's, as on GitHub. */
export function isNamedByOwner(url: string, messages: readonly ModelMessage[]): boolean {
  const wanted = plain(url);
  const site = siteOf(url);
  return messages.some(({ role, content }) => {
    if (role !== 'user') return false;
    const named = addressesIn(content);
    const ofSite = [...named].filter((address) => siteOf(address) === site);
    return named.has(wanted) && ofSite.length <= MAX_TYPED;
  });
}

/** Whether the page is part of the site, which may lie in a folder of somebody else's host. */
export function isPageOf(url: string, site: string): boolean {
  const [page, own] = [plain(url), plain(site)];
  const isBelow = page === own || page.startsWith(`${own}/`) || page.startsWith(`${own}?`);
  return own !== '' && (isBelow || (own === hostOf(site) && domainMatches(hostOf(url), own)));
}

const hostOf = (url: string): string => plain(url).split(/[/?:]/)[0] ?? '';

/** Who has a domain gives its subdomains any names: `shop.example.co.uk` belongs to `example.co.uk`. */
export function siteOf(url: string): string {
  const host = hostOf(url);
  return /[^.]+\.(?:(?:com?|org|net|edu|gov|ac|ne|or|go)\.[a-z]{2}|[^.]+)$/.exec(host)?.[0] ?? host;
}

/** Whether a search found the page itself: what its results say in their texts is for their authors to choose. */
export function isFoundBySearch(url: string, messages: readonly ModelMessage[]): boolean {
  const wanted = plain(url);
  return messages.some(
    ({ role, content }) =>
      role === 'tool' &&
      content.some((part) => {
        if (part.type !== 'tool-result' || part.toolName !== 'web_search') return false;
        const { results } = fieldsOf(fieldsOf(part.output).value);
        return asArray(results).some((found) => plain(String(fieldsOf(found).url)) === wanted);
      }),
  );
}

/**
 * Their results are others' words. What any other tool gives back the model may have written itself, also
 * in a turn whose calls are no longer known: a note, a document, a proposal, an issue.
 */
const OUTSIDE_TOOLS: ReadonlySet<string> = new Set([
  'web_search',
  'read_url',
  'get_recent_reviews',
  'get_unanswered_reviews',
  'get_competitor_snapshot',
  'my_apps_competitors_timeline',
]);

function namedIn(messages: readonly ModelMessage[]): Set<string> {
  const named = new Set<string>();
  /** A result may repeat what was asked for. */
  const wordsOfCall = new Map<string, Set<string>>();
  for (const { role, content } of messages) {
    if (role === 'user') {
      for (const address of addressesIn(content)) named.add(address);
    } else if (role === 'assistant' && typeof content !== 'string') {
      for (const part of content) {
        if (part.type === 'tool-call') wordsOfCall.set(part.toolCallId, addressesIn(part.input));
      }
    } else if (role === 'tool') {
      for (const part of content) {
        if (part.type !== 'tool-result' || !OUTSIDE_TOOLS.has(part.toolName)) continue;
        const asked = wordsOfCall.get(part.toolCallId);
        for (const address of addressesIn(part.output)) {
          if (!asked?.has(address)) named.add(address);
        }
      }
    }
  }
  return named;
}

function addressesIn(value: unknown): Set<string> {
  if (typeof value === 'string') return new Set((value.match(ADDRESS) ?? []).map(plain));
  if (typeof value !== 'object' || value === null) return new Set();
  return new Set(Object.values(value).flatMap((member) => [...addressesIn(member)]));
}

/** Without what says nothing about the page. */
function plain(address: string): string {
  const [, host = '', rest = ''] = /^(?:https?:\/\/)?(?:www\.)?([^/?#]*)(.*)$/i.exec(address) ?? [];
  return host.toLowerCase() + (rest.split('#', 1)[0] ?? '').replace(/[/.,;:!?)\]}*_]+$/, '');
}
