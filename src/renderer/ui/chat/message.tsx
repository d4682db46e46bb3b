import type { ComponentProps, ReactNode } from 'react';
import { cx } from '../cx.ts';
import { Markdown } from './markdown.tsx';

export function Message({ className, ...rest }: ComponentProps<'div'>) {
  return <div className={cx('flex gap-3', className)} {...rest} />;
}

type MessageContentProps = {
  className?: string;
} & (
  | { markdown?: false; children: ReactNode; markdownComponents?: undefined }
  | {
      markdown: true;
      children: string;
      markdownComponents?: ComponentProps<typeof Markdown>['components'];
    }
);

export function MessageContent({ className, markdownComponents, ...content }: MessageContentProps) {
  return (
    <div className={cx('min-w-0 rounded-panel wrap-anywhere', className)}>
      {content.markdown ? (
        <Markdown components={markdownComponents}>{content.children}</Markdown>
      ) : (
        content.children
      )}
    </div>
  );
}
