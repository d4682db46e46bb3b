/**
 * A program of the installation's own that reads Meta's public ad library, where the archive for programs
 * doesn't answer. It gets one JSON request on its standard input and gives one JSON reply.
 */

import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { type MetaLibraryAd, NO_META_READER } from '#common/ad-libraries.ts';
import { asArray, fieldsOf, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import { ServiceError } from '#common/service-error.ts';
import { DAY_MS } from '#common/times.ts';
import { cache } from '#server/cache.ts';
import { config } from '#server/config/config.ts';

class MetaAdLibraryError extends ServiceError {}

const MAX_OUTPUT_BYTES = 32 * 2 ** 20;
const MAX_PAGE_SIZE = 30;

const SERVICE = 'Meta’s ad library';

const libraryError = (status: number, code: string, message: string) =>
  new MetaAdLibraryError(SERVICE, status, `META_AD_LIBRARY_${code}`, message);

/** Nothing else of this process's environment, which holds keys. */
const HANDED_ON = ['PATH', 'HOME', 'TMPDIR', 'LANG', 'LC_ALL', 'SystemRoot'];

type ScraperQuery = {
  query: string;
  /** Their ads, whatever they say. */
  pageIds?: readonly string[];
  country: string;
  activeStatus: string;
  limit: number;
};

export async function searchMetaAdsViaScraper(search: ScraperQuery): Promise<MetaLibraryAd[]> {
  const { pageIds = [] } = search;
  const request = {
    action: 'search',
    ...search,
    pageIds,
    searchType: pageIds.length > 0 ? 'PAGE' : 'KEYWORD_UNORDERED',
    pageSize: Math.min(search.limit, MAX_PAGE_SIZE),
  };
  const hash = createHash('sha256').update(JSON.stringify(request)).digest('hex');
  const key = `meta-ad-library-scraper:search:${hash.slice(0, 24)}`;
  const ttlMs = config.metaAdLibrary.scraperCacheTtlDays * DAY_MS;
  const reply = await cache.get(key, ttlMs, () => runScraperScript(request));
  const ads = asArray(reply.ads).map((ad) => mapScraperAd(fieldsOf(ad)));
  // It may only have failed to look.
  if (ads.length === 0) cache.invalidate(key);
  return ads.filter(({ libraryId }) => libraryId);
}

export type MetaPage = { id: string; name: string };

export async function findMetaPages(query: string, country: string): Promise<MetaPage[]> {
  const reply = await runScraperScript({ action: 'search_pages', query, country });
  return asArray(reply.pages)
    .map(fieldsOf)
    .map((page) => ({ id: String(page.page_id ?? ''), name: String(page.page_name ?? '') }))
    .filter(({ id }) => id);
}

function runScraperScript(request: LooseRecord): Promise<LooseRecord> {
  const { scraperEnabled, scraperPython, scraperScriptPath, scraperProxy, scraperTimeoutMs } =
    config.metaAdLibrary;
  if (!scraperEnabled || !scraperScriptPath) {
    const message =
      'Meta shows its ads to no program without a confirmed identity, and no reader of its public pages is set up here.';
    return Promise.reject(new MetaAdLibraryError(SERVICE, 503, NO_META_READER, message));
  }
  const environment = HANDED_ON.flatMap((name) =>
    process.env[name] === undefined ? [] : [[name, process.env[name]]],
  );
  return new Promise((resolve, reject) => {
    const child = execFile(
      scraperPython,
      [scraperScriptPath],
      {
        env: {
          ...Object.fromEntries(environment),
          ...(scraperProxy && { META_AD_LIBRARY_SCRAPER_PROXY: scraperProxy }),
        },
        timeout: scraperTimeoutMs,
        killSignal: 'SIGKILL',
        maxBuffer: MAX_OUTPUT_BYTES,
      },
      (error, output, complaint) => {
        const reply = replyOf(error, output, complaint);
        if (reply instanceof Error) reject(reply);
        else resolve(reply);
      },
    );
    // One that ends early leaves a broken pipe; its output says what there is to say.
    child.stdin?.on('error', () => undefined);
    child.stdin?.end(JSON.stringify(request));
  });
}

/** How the program ended decides nothing where it has answered. */
function replyOf(
  error: (Error & { killed?: boolean; code?: string | number | null }) | null,
  output: string,
  complaint: string,
): LooseRecord | MetaAdLibraryError {
  if (error?.killed)
    return libraryError(504, 'SCRAPER_TIMEOUT', 'Meta Ad Library scraper timed out.');
  if (typeof error?.code === 'string') {
    const message = `Failed to start Meta Ad Library scraper (${config.metaAdLibrary.scraperPython}): ${error.message}`;
    return libraryError(500, 'SCRAPER_UNAVAILABLE', message);
  }
  if (!output.trim()) {
    const silence = `Meta Ad Library scraper exited with code ${error?.code ?? 0}.`;
    return libraryError(502, 'SCRAPER_EMPTY', complaint.trim() || silence);
  }
  const reply = parseRecord(output);
  if (!reply) return libraryError(502, 'SCRAPER_PARSE_ERROR', 'Failed to parse scraper output.');
  if (reply.ok === true) return reply;
  const message = trimmedText(reply.error) ?? 'Meta Ad Library scraper returned an error.';
  return libraryError(502, 'SCRAPER_FAILED', message);
}

export const textsOf = (values: unknown): string[] =>
  asArray(values).flatMap((value) => (value ? [String(value)] : []));

export function mapScraperAd(ad: LooseRecord): MetaLibraryAd {
  const page = fieldsOf(ad.page);
  const raw = fieldsOf(ad.raw_data);
  const creatives = asArray(ad.creatives).map(fieldsOf);
  const all = (name: string) => textsOf(creatives.map((creative) => creative[name]));
  const first = (name: string) => all(name)[0] ?? null;
  const videoUrl =
    creatives
      .map((one) => one.video_hd_url || one.video_sd_url || one.video_url)
      .flatMap((url) => trimmedText(url) ?? [])[0] ?? null;
  const snapshotUrl = trimmedText(ad.ad_snapshot_url) ?? trimmedText(ad.snapshot_url);
  const stopTime = trimmedText(ad.delivery_stop_time);
  return {
    libraryId: String(ad.id ?? ad.ad_library_id ?? '').trim(),
    pageId: textsOf([page.id ?? raw.page_id])[0] ?? null,
    pageName: trimmedText(page.name) ?? trimmedText(raw.page_name),
    deliveryStartTime: trimmedText(ad.delivery_start_time),
    deliveryStopTime: stopTime,
    active: typeof ad.is_active === 'boolean' ? ad.is_active : !stopTime,
    snapshotUrl,
    previewUrl:
      first('image_url') ??
      first('thumbnail_url') ??
      videoUrl ??
      (snapshotUrl && isPicture(snapshotUrl) ? snapshotUrl : null),
    platforms: textsOf(ad.publisher_platforms),
    creative: {
      bodies: all('body'),
      titles: all('title'),
      captions: all('caption'),
      descriptions: all('description'),
      videoUrl,
      linkUrl: first('link_url'),
      ctaText: first('cta_text'),
    },
  };
}

const isPicture = (url: string) => /\.(?:jpe?g|png|gif|webp)(?:\?|$)/i.test(url);
