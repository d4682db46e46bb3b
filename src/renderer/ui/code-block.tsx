import { type ComponentProps, Fragment, useEffect, useState } from 'react';
import type { ThemedToken } from 'shiki/core';
import { cx } from './cx.ts';
import { highlight } from './highlight.ts';

export function CodeBlock({ className, ...rest }: ComponentProps<'div'>) {
  return <div className={cx('ui-code-block', className)} {...rest} />;
}

/** A row over the code: its file name at one end, its buttons at the other. */
export function CodeBlockGroup({ className, ...rest }: ComponentProps<'div'>) {
  return <div className={cx('flex items-center justify-between gap-2', className)} {...rest} />;
}

/** Plain until its colours are there, and for good when its language has none. */
export function CodeBlockCode({
  code,
  language = 'tsx',
  className,
}: {
  code: string;
  language?: string;
  className?: string;
}) {
  const [lines, setLines] = useState<ThemedToken[][] | null>(null);
  useEffect(() => {
    let isCurrent = true;
    const show = (highlighted: ThemedToken[][] | null) => isCurrent && setLines(highlighted);
    if (code === '') show(null);
    else highlight(code, language).then(show, () => show(null));
    return () => {
      isCurrent = false;
    };
  }, [code, language]);
  return (
    <pre className={cx('ui-code', className)}>
      <code>{lines && code !== '' ? lines.map(colouredLine) : code}</code>
    </pre>
  );
}

function colouredLine(tokens: ThemedToken[], line: number) {
  return (
    <Fragment key={String(line)}>
      {line > 0 && '\n'}
      {tokens.map((token) => (
        <span key={token.offset} style={{ color: token.color }}>
          {token.content}
        </span>
      ))}
    </Fragment>
  );
}
