import type { OrganicItem } from '#common/seo.ts';
import { cx } from '#renderer/ui/cx.ts';
import { DomainIcon } from '../overview/domain-icon.tsx';

type SerpResultsProps = {
  results: readonly OrganicItem[];
  projectDomain: string | null;
  /** What brings them. */
  way?: string;
};

/** Who stands on the stored page of results. Each opens in the browser. */
export function SerpResults({ results, projectDomain, way = 'a check' }: SerpResultsProps) {
  if (results.length === 0) {
    return (
      <p className="text-label text-muted">No stored results yet. Run {way} to capture the page.</p>
    );
  }
  return (
    <ol className="-mx-2 grid gap-px">
      {results.map(({ position, url, domain, title }) => {
        const isOwn = domain === projectDomain;
        return (
          <li key={`${position} ${url}`}>
            <a
              href={url}
              target="_blank"
              rel="noreferrer"
              className={cx(
                'flex items-center gap-2.5 rounded-control px-2 py-1.5 transition-colors hover:bg-muted',
                isOwn && 'bg-success/10',
              )}
            >
              <span className="w-4 shrink-0 text-right text-label text-muted tabular-nums">
                {position}
              </span>
              <DomainIcon domain={domain} />
              <span className="grid min-w-0">
                <span className="truncate text-label" title={title || domain}>
                  {title || domain}
                </span>
                <span className="truncate text-caption text-faint">
                  {domain}
                  {isOwn && ' · you'}
                </span>
              </span>
            </a>
          </li>
        );
      })}
    </ol>
  );
}
