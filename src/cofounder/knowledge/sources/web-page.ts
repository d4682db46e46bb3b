/** What a web page says, without what stands around it. */

import { Worker } from 'node:worker_threads';
import { errorMessage } from '#common/error-message.ts';
import { decodedPage, readPageBytes } from '#server/page-bytes.ts';
import { safePublicFetch, UnsafeFetchError } from '#server/safe-public-fetch.ts';
import type { PageText } from './page-text.ts';

const TIMEOUT_MS = 20_000;

/** An honest page takes a tenth of a second. */
const READING_MS = 15_000;
const MEMORY = { maxOldGenerationSizeMb: 256 };
const TOO_LARGE = 'The page at that URL is too large to be read.';

/** Raises a sentence for whoever gave the address. */
export async function readWebPage(url: string): Promise<PageText> {
  const response = await open(url);
  if (!response.ok) {
    await response.body?.cancel();
    throw new Error(`URL returned HTTP ${response.status}`);
  }
  const type = response.headers.get('content-type') ?? 'text/html';
  if (!/^(?:text\/|application\/xhtml)/i.test(type)) {
    await response.body?.cancel();
    throw new Error('URL did not return an HTML page.');
  }
  const bytes = await readPageBytes(response);
  const written = decodedPage(bytes, type);
  const page = /html/i.test(type) ? await readHtml(written) : { title: null, text: written.trim() };
  if (!page.text) throw new Error('No readable text found at that URL.');
  return page;
}

async function open(url: string): Promise<Response> {
  try {
    const headers = { Accept: 'text/html, text/plain;q=0.9' };
    return await safePublicFetch(url, { headers, signal: AbortSignal.timeout(TIMEOUT_MS) });
  } catch (error) {
    if (error instanceof UnsafeFetchError) throw error;
    throw new Error("Couldn't fetch the URL.", { cause: errorMessage(error) });
  }
}

async function readHtml(html: string): Promise<PageText> {
  const program = new URL('./page-text.ts', import.meta.url);
  const thread = new Worker(program, { workerData: html, resourceLimits: MEMORY });
  const page = Promise.withResolvers<PageText>();
  thread.once('message', page.resolve);
  const fail = (cause?: unknown) => page.reject(new Error(TOO_LARGE, { cause }));
  thread.once('error', fail);
  const limit = setTimeout(fail, READING_MS);
  try {
    return await page.promise;
  } finally {
    clearTimeout(limit);
    void thread.terminate();
  }
}
