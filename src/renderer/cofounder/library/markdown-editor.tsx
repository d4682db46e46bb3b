/** Edits a markdown document as it will look, or as it is written. */

import { $convertFromMarkdownString, $convertToMarkdownString } from '@lexical/markdown';
import { CheckListPlugin } from '@lexical/react/LexicalCheckListPlugin';
import { LexicalComposer } from '@lexical/react/LexicalComposer';
import { ContentEditable } from '@lexical/react/LexicalContentEditable';
import { LexicalErrorBoundary } from '@lexical/react/LexicalErrorBoundary';
import { HistoryPlugin } from '@lexical/react/LexicalHistoryPlugin';
import { LinkPlugin } from '@lexical/react/LexicalLinkPlugin';
import { ListPlugin } from '@lexical/react/LexicalListPlugin';
import { MarkdownShortcutPlugin } from '@lexical/react/LexicalMarkdownShortcutPlugin';
import { OnChangePlugin } from '@lexical/react/LexicalOnChangePlugin';
import { RichTextPlugin } from '@lexical/react/LexicalRichTextPlugin';
import type { EditorState, EditorThemeClasses } from 'lexical';
import { CodeXml, Pilcrow, TriangleAlert } from 'lucide-react';
import { type CSSProperties, useLayoutEffect, useState } from 'react';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import type { Icon } from '#renderer/ui/icon.ts';
import { createPause } from '#renderer/ui/pause.ts';
import {
  contentOf,
  EDITOR_NODES,
  MARKDOWN_TRANSFORMERS,
  measureFidelity,
  relaxEscapes,
} from './markdown-text.ts';

type MarkdownEditorProps = {
  /** Read when the editor opens; another document gets another editor. */
  value: string;
  onChange: (text: string) => void;
  readOnly?: boolean;
  placeholder?: string;
  className?: string;
  /** "flush" fills its container; a card grows with its text, from `minHeight`. */
  chrome?: 'card' | 'flush';
  minHeight?: string;
};

export function MarkdownEditor({
  value,
  onChange,
  readOnly = false,
  placeholder = 'Write in markdown. `##` starts a heading, `-` a list.',
  className,
  chrome = 'card',
  minHeight = '24rem',
}: MarkdownEditorProps) {
  const [isLossy, setLossy] = useState(() => measureFidelity(value) === 'structural');
  const [mode, setMode] = useState<'rich' | 'source'>(isLossy ? 'source' : 'rich');
  const [source, setSource] = useState(value);
  const change = (text: string) => {
    setSource(text);
    onChange(text);
  };
  const openFormatted = () => {
    // The source may have been given what the formatted view can't keep.
    const isDamaging = mode === 'source' && measureFidelity(source) === 'structural';
    setLossy(isDamaging);
    if (!isDamaging) setMode('rich');
  };
  const isFlush = chrome === 'flush';
  const area = {
    className: cx('w-full px-8 py-6 outline-none', isFlush && 'min-h-0 flex-1 overflow-y-auto'),
    style: isFlush ? undefined : { minHeight },
  };
  return (
    <div
      className={cx(
        'flex min-w-0 flex-col',
        isFlush ? 'h-full min-h-0' : 'rounded-panel border border-border bg-card',
        className,
      )}
    >
      <div className="flex min-h-10 shrink-0 items-center gap-3 border-b border-border px-4 py-1.5">
        <p
          className={cx(
            'flex min-w-0 flex-1 items-center gap-2 text-label',
            isLossy ? 'text-warning' : 'text-muted',
          )}
        >
          {isLossy && <TriangleAlert aria-hidden className="size-3.5 shrink-0" />}
          {isLossy
            ? 'Some structure here — usually nested bullets — would be flattened by the formatted editor. Editing the source keeps it exactly as written.'
            : 'Markdown shortcuts work as you type.'}
        </p>
        <div className="flex shrink-0 gap-1">
          <ModeButton
            icon={Pilcrow}
            label="Formatted"
            active={mode === 'rich'}
            disabled={isLossy}
            onClick={openFormatted}
          />
          <ModeButton
            icon={CodeXml}
            label="Source"
            active={mode === 'source'}
            onClick={() => setMode('source')}
          />
        </div>
      </div>
      {mode === 'source' ? (
        <textarea
          aria-label="Document source"
          spellCheck={false}
          readOnly={readOnly}
          placeholder={placeholder}
          value={source}
          onChange={(event) => change(event.target.value)}
          {...area}
          className={cx(
            'resize-none bg-transparent font-mono text-label leading-5',
            area.className,
          )}
        />
      ) : (
        <FormattedText
          initial={source}
          onChange={change}
          readOnly={readOnly}
          placeholder={placeholder}
          area={area}
        />
      )}
    </div>
  );
}

type ModeButtonProps = {
  icon: Icon;
  label: string;
  active: boolean;
  disabled?: boolean;
  onClick: () => void;
};

function ModeButton({ icon: Mark, label, active, disabled = false, onClick }: ModeButtonProps) {
  return (
    <Button
      variant={active ? 'soft' : 'ghost'}
      size="xs"
      aria-pressed={active}
      disabled={disabled}
      title={disabled ? 'Not available for this document' : label}
      onClick={onClick}
      className={disabled ? 'cursor-not-allowed' : undefined}
    >
      <Mark aria-hidden />
      {label}
    </Button>
  );
}

const theme: EditorThemeClasses = {
  heading: {
    h1: 'text-headline',
    h2: 'text-title',
    h3: 'text-section',
    h4: 'font-semibold',
    h5: 'text-label font-semibold',
    h6: 'text-caption font-semibold',
  },
  list: {
    nested: { listitem: 'list-none' },
    listitemChecked: 'ui-task',
    listitemUnchecked: 'ui-task',
  },
  code: 'ui-code-block ui-code block',
  text: { strikethrough: 'line-through', code: 'ui-inline-code' },
};

/** Reading a long text out of the editor takes longer than a keystroke may. */
const READ_AFTER_MS = 300;

type FormattedTextProps = {
  initial: string;
  /** Hears of other content alone, not of the same in another spelling. */
  onChange: (text: string) => void;
  readOnly: boolean;
  placeholder: string;
  area: { className: string; style: CSSProperties | undefined };
};

function FormattedText({ initial, onChange, readOnly, placeholder, area }: FormattedTextProps) {
  const [pause] = useState(() => createPause(READ_AFTER_MS));
  const [last] = useState({ text: initial });
  // What was typed last goes along when the editor does.
  useLayoutEffect(() => pause.end, [pause]);

  function read(state: EditorState) {
    const exported = state.read(() => $convertToMarkdownString(MARKDOWN_TRANSFORMERS));
    const text = relaxEscapes(exported);
    if (contentOf(text) === contentOf(last.text)) return;
    last.text = text;
    onChange(text);
  }

  return (
    <LexicalComposer
      initialConfig={{
        namespace: 'cofounder-markdown',
        nodes: EDITOR_NODES,
        theme,
        editable: !readOnly,
        editorState: () => $convertFromMarkdownString(initial, MARKDOWN_TRANSFORMERS),
        onError: (error) => console.error('[markdown-editor]', error),
      }}
    >
      <div {...area} className={cx('relative', area.className)}>
        <RichTextPlugin
          ErrorBoundary={LexicalErrorBoundary}
          contentEditable={
            <ContentEditable
              aria-label="Document body"
              aria-placeholder={placeholder}
              placeholder={
                <p className="pointer-events-none absolute top-6 text-muted">{placeholder}</p>
              }
              className="ui-markdown mx-auto min-h-full max-w-3xl outline-none"
            />
          }
        />
      </div>
      <HistoryPlugin />
      <ListPlugin />
      <CheckListPlugin />
      <LinkPlugin />
      <MarkdownShortcutPlugin transformers={MARKDOWN_TRANSFORMERS} />
      <OnChangePlugin ignoreSelectionChange onChange={(state) => pause.after(() => read(state))} />
    </LexicalComposer>
  );
}
