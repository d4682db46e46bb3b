/** The program of an audit's own process: it reads one website, judges it, and says what it found. */

import { enableCompileCache, flushCompileCache } from 'node:module';
import { endWithParent, listenToParent, sendToParent } from '#node/parent-process.ts';
import type { AuditRequest, FromAudit } from './audit-in-worker.ts';

process.title = 'orvanta-audit';
endWithParent();
// Must come before the modules that it makes faster to load.
enableCompileCache();
const { analyze } = await import('../audit-rules.ts');
const { reasonOf } = await import('../errors.ts');
const { crawlSite } = await import('./crawl-site.ts');
const { localFetchOnce, withPatience } = await import('./page-fetch.ts');

const answer = (message: FromAudit) => sendToParent(message);

listenToParent<AuditRequest>(async ({ startUrl, maxPages }) => {
  try {
    const fetchOnce = withPatience(await localFetchOnce(startUrl));
    const onProgress = (pagesCrawled: number) => answer({ pagesCrawled });
    const crawl = await crawlSite({ startUrl, maxPages, concurrency: 4, fetchOnce, onProgress });
    const { pages, issues, summary, issueCounts, healthScore } = analyze(crawl);
    // Whoever gets the answer ends this process, and the next one would compile all of it again.
    flushCompileCache();
    answer({
      found: {
        pages_crawled: pages.length,
        health_score: healthScore,
        issue_counts: JSON.stringify(issueCounts),
        summary: JSON.stringify(summary),
        pages: JSON.stringify(pages),
        issues: JSON.stringify(issues),
      },
    });
  } catch (error) {
    answer({ failure: reasonOf(error) });
  }
});
answer({ isReady: true });
