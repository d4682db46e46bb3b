/** Errors of outside services as people may read them: whole error pages come down to one line. */

import { clipText } from './short-text.ts';

const NO_TEXT = 'Unknown error';

/** The exchange-rate service answers with a whole page while it is down. */
const RATES_PAGE = /Frankfurter (\d{3}) for (\d{4}-\d{2}-\d{2}):\s*<!DOCTYPE[\s\S]*?<\/html>/gi;

const ENTITIES: Readonly<Record<string, string>> = {
  '&amp;': '&',
  '&lt;': '<',
  '&gt;': '>',
  '&quot;': '"',
  '&#39;': "'",
  '&apos;': "'",
  '&nbsp;': ' ',
};

export function sanitizeUserFacingError(raw: string, maxLen = 280): string {
  let text = raw.trim().replace(RATES_PAGE, 'Exchange-rate API unavailable (HTTP $1) for $2');
  if (/<!doctype html|<html[\s>]/i.test(text)) text = pageTitle(text);
  text = text
    .replace(/<\/?[a-z!][^<>]*>/gi, ' ')
    .replace(/&(?:amp|lt|gt|quot|#39|apos|nbsp);/g, (entity) => ENTITIES[entity] ?? entity);
  return clipText(text, maxLen) || NO_TEXT;
}

function pageTitle(page: string): string {
  const title = /<title[^>]*>([\s\S]*?)<\/title>/i.exec(page)?.[1]?.replace(/\s*\|\s*/g, ' — ');
  return title?.trim() || 'External service returned an HTML error page';
}
