/** The agent's tools for the open web. */

import { type ModelMessage, tool } from 'ai';
import { z } from 'zod';
import { errorMessage } from '#common/error-message.ts';
import { DAY_MS } from '#common/times.ts';
import { EXA_CATEGORIES, readPageByExa, searchWeb } from '#integrations/exa.ts';
import { config } from '#server/config/config.ts';
import { optional } from '#server/optional.ts';
import { getCompanyProfile } from '../knowledge/profiles.ts';
import {
  isFoundBySearch,
  isNamedAddress,
  isNamedByOwner,
  isPageOf,
  siteOf,
} from './named-addresses.ts';
import { rights } from './tool-rights.ts';

const SEARCH_TEXT_CHARS = 1200;
const READ_TEXT_CHARS = 6000;

const NO_KEY = {
  error:
    'Web search is not configured on this server (no EXA_API_KEY). Answer from other tools/data instead.',
};

const NOT_NAMED =
  "Neither the founder nor a tool's result has named this address, so it isn't opened. Find the page with web_search, or ask the founder for its address.";

/**
 * Which pages are opened, and in which order, could tell their author a figure, digit by digit. So many are
 * opened of a site that a search found, and so many of all that only stand in texts: their author may have
 * a site for each digit.
 */
const MAX_PAGES_OF_STRANGERS = 2;

const ENOUGH = `The founder hasn't named this page, and ${MAX_PAGES_OF_STRANGERS} pages of such were opened for this question: no more are. Answer from what you have read, or ask the founder for the addresses.`;

/** As the owner has it in the company's profile; a draft may have been read from anywhere. */
async function ownSite(ownerEmail: string): Promise<string> {
  const company = await optional("the company's website", null, getCompanyProfile(ownerEmail));
  return (!company?.draftedFields.includes('website') && company?.website) || '';
}

type Turn = { ownerEmail: string; autonomous?: object | undefined };

/** For one turn. What stands as a question in one that no owner started may come from anywhere. */
export function buildExaSearchTools({ ownerEmail, autonomous }: Turn) {
  /** By the site that a search found; those that only stand in texts have no name here. */
  const opened = new Map<string, Set<string>>();
  const mayOpen = async (url: string, messages: readonly ModelMessage[]): Promise<boolean> => {
    if (!autonomous && isNamedByOwner(url, messages)) return true;
    if (isPageOf(url, await ownSite(ownerEmail))) return true;
    const site = isFoundBySearch(url, messages) ? siteOf(url) : '';
    const pages = opened.getOrInsertComputed(site, () => new Set());
    if (pages.size < MAX_PAGES_OF_STRANGERS) pages.add(url);
    return pages.has(url);
  };
  return {
    web_search: tool({
      metadata: rights({ autonomous: true }),
      description:
        "Searches the open web (forums, Reddit, blogs, news, documentation) and returns the text of the pages: users' own words for a problem, a competitor's launch, emerging demand, proof of a claim. Other tools have competitors' store pages.",
      inputSchema: z.object({
        query: z.string().min(2).describe('A specific question finds more than keywords.'),
        numResults: z.int().min(1).max(10).default(5).describe('How many pages to return.'),
        category: z.enum(EXA_CATEGORIES).optional().describe('Prefers pages of this kind.'),
        recentDaysOnly: z
          .int()
          .min(1)
          .max(365)
          .optional()
          .describe('Only pages published within so many days.'),
      }),
      execute: async ({ query, numResults, category, recentDaysOnly }, { abortSignal }) => {
        const { apiKey } = config.exa;
        if (!apiKey) return NO_KEY;
        const since = recentDaysOnly ? new Date(Date.now() - recentDaysOnly * DAY_MS) : undefined;
        const search = { query, numResults, category, since };
        try {
          const access = { apiKey, signal: abortSignal };
          return { query, results: await searchWeb(search, SEARCH_TEXT_CHARS, access) };
        } catch (error) {
          return { error: errorMessage(error) };
        }
      },
    }),

    read_url: tool({
      metadata: rights({ autonomous: true }),
      description: 'The text of one web page whose address you have.',
      inputSchema: z.object({ url: z.url().describe('The address of the page.') }),
      execute: async ({ url }, { abortSignal, messages }) => {
        const { apiKey } = config.exa;
        if (!apiKey) return NO_KEY;
        if (!isNamedAddress(url, messages)) return { url, error: NOT_NAMED };
        if (!(await mayOpen(url, messages))) return { url, error: ENOUGH };
        try {
          const page = await readPageByExa(url, READ_TEXT_CHARS, { apiKey, signal: abortSignal });
          if (!page) return { url, error: 'No content could be extracted from that URL.' };
          return { url: page.url, title: page.title, text: page.text };
        } catch (error) {
          return { error: errorMessage(error) };
        }
      },
    }),
  };
}
