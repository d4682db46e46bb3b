/**
 * Markdown, drawn block by block: while an answer streams in, only its last block is parsed and drawn
 * again.
 */

import { marked } from 'marked';
import { type ComponentProps, memo, type ReactNode, useId, useMemo } from 'react';
import ReactMarkdown, { type Components, type ExtraProps } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { CodeBlock, CodeBlockCode } from '../code-block.tsx';
import { cx } from '../cx.ts';
import { hardBreaks } from './hard-breaks.ts';

export function parseMarkdownIntoBlocks(markdown: string): string[] {
  return marked.lexer(markdown).map((token) => token.raw);
}

export function extractLanguage(className: string | undefined): string {
  return /language-(\S+)/.exec(className ?? '')?.[1] ?? 'plaintext';
}

type CodeProps = ComponentProps<'code'> & ExtraProps;

function Code({ className, children, node, ...rest }: CodeProps) {
  const position = node?.position;
  if (!position || position.start.line === position.end.line) {
    return (
      <code className={cx('ui-inline-code', className)} {...rest}>
        {children}
      </code>
    );
  }
  return (
    <CodeBlock className={className}>
      <CodeBlockCode
        code={String(children ?? '').replace(/\n$/, '')}
        language={extractLanguage(className)}
      />
    </CodeBlock>
  );
}

/**
 * Leaves the page, so the window hands it to the browser. A review that an answer quotes may call its link
 * "Approve", so where one leads stands beside it.
 */
function Link({ href = '', children }: { href?: string | undefined; children?: ReactNode }) {
  const host = URL.parse(href)?.host;
  const isNamed = [children]
    .flat()
    .join('')
    .includes(host ?? '');
  return (
    <>
      <a href={href} target="_blank" rel="noopener noreferrer">
        {children}
      </a>
      {!isNamed && <span className="text-muted"> ({host})</span>}
    </>
  );
}

/** How each element looks; the page's own headings stand above those of a message. */
export const INITIAL_COMPONENTS: Partial<Components> = {
  h1: ({ children }) => <h2 className="text-section">{children}</h2>,
  h2: ({ children }) => <h3 className="font-semibold">{children}</h3>,
  h3: ({ children }) => <h4 className="font-semibold">{children}</h4>,
  pre: ({ children }) => children,
  code: Code,
  table: ({ children }) => (
    <div className="overflow-x-auto">
      <table>{children}</table>
    </div>
  ),
  a: Link,
  // A picture's address can carry away what a hostile text asked for, so nothing loads by itself.
  img: ({ src, alt }) => <Link href={typeof src === 'string' ? src : undefined}>{alt || src}</Link>,
};

const PLUGINS = [remarkGfm, hardBreaks];

type BlockProps = { content: string; components?: Partial<Components> };

export const MemoizedMarkdownBlock = memo(
  function MarkdownBlock({ content, components = INITIAL_COMPONENTS }: BlockProps) {
    return (
      <ReactMarkdown remarkPlugins={PLUGINS} components={components}>
        {content}
      </ReactMarkdown>
    );
  },
  (before, after) => before.content === after.content,
);

type MarkdownProps = {
  children: string;
  id?: string;
  className?: string;
  components?: Partial<Components>;
};

function MarkdownComponent({ children, id, className, components }: MarkdownProps) {
  const ownId = useId();
  const blocks = useMemo(
    () =>
      parseMarkdownIntoBlocks(children).map((content, index) => ({
        content,
        key: `${id ?? ownId}-block-${index}`,
      })),
    [children, id, ownId],
  );
  return (
    <div className={cx('ui-markdown', className)}>
      {blocks.map(({ key, content }) => (
        <MemoizedMarkdownBlock key={key} content={content} components={components} />
      ))}
    </div>
  );
}

export const Markdown = memo(MarkdownComponent);
