import { cx } from '#renderer/ui/cx.ts';

/** Opens in the browser. */
export const PageAddress = ({ url, className }: { url: string; className?: string }) => (
  <a
    href={url}
    target="_blank"
    rel="noreferrer"
    title={url}
    className={cx(
      'block truncate rounded-control text-info underline-offset-4 hover:underline',
      className,
    )}
  >
    {url.replace(/^https?:\/\//, '')}
  </a>
);
