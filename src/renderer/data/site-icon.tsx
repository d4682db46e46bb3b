/** Domains are recognised by their icons, which a public directory has. */

import { useState } from 'react';
import { cx } from '#renderer/ui/cx.ts';

export const faviconOf = (domain: string): string =>
  `https://icons.duckduckgo.com/ip3/${encodeURIComponent(domain)}.ico`;

type SiteIconProps = {
  domain: string;
  /** Nobody else is to learn which domains are looked up: a letter stands for the icon. */
  isPrivate: boolean;
  className?: string;
};

export function SiteIcon({ domain, isPrivate, className }: SiteIconProps) {
  const [failed, setFailed] = useState<string | null>(null);
  const look = cx('size-4 shrink-0 rounded-[4px] bg-border', className);
  if (!isPrivate && domain !== failed) {
    return (
      <img
        src={faviconOf(domain)}
        alt=""
        loading="lazy"
        referrerPolicy="no-referrer"
        onError={() => setFailed(domain)}
        className={look}
      />
    );
  }
  return (
    <span
      aria-hidden
      className={cx(
        'grid place-items-center text-[10px] leading-none font-medium text-muted',
        look,
      )}
    >
      {domain.charAt(0).toUpperCase()}
    </span>
  );
}
