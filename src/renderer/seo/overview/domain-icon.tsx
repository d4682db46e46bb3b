/** Domains are recognised by their icons, which the hosted service's users load from a public directory. */

import { SiteIcon } from '#renderer/data/site-icon.tsx';
import { useIsLocalSeo } from '../mode.ts';

/** On one machine nobody else learns which domains are looked up. */
export const DomainIcon = ({ domain, className }: { domain: string; className?: string }) => (
  <SiteIcon domain={domain} isPrivate={useIsLocalSeo()} className={className} />
);

const SHOWN_ICONS = 5;

/** The first of a list, as the pointer tells it: "#1 · example.com". */
export function DomainStack({ domains }: { domains: readonly string[] }) {
  const isLocal = useIsLocalSeo();
  const [first] = domains;
  if (!first) return <span className="text-muted">—</span>;
  const all = domains.map((domain, place) => `#${place + 1} · ${domain}`).join('\n');
  const others = domains.length - (isLocal ? 1 : SHOWN_ICONS);
  return (
    <span title={all} className="flex items-center gap-1.5">
      {/* Letters alone tell nobody who it is. */}
      {isLocal ? (
        <span className="max-w-36 truncate text-muted xl:max-w-52">{first}</span>
      ) : (
        <span className="flex -space-x-1">
          {domains.slice(0, SHOWN_ICONS).map((domain) => (
            <DomainIcon key={domain} domain={domain} className="ring-2 ring-window" />
          ))}
        </span>
      )}
      {others > 0 && <span className="text-caption text-faint">+{others}</span>}
    </span>
  );
}
