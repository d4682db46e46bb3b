/** What the latest run did, block after block, and what came out of it. */

import { Check, Eraser, PanelBottomClose, Search, X } from 'lucide-react';
import { type PointerEvent, useState } from 'react';
import { IconButton } from '#renderer/ui/canvas/icon-button.tsx';
import { Input, SegmentedControl } from '#renderer/ui/controls.tsx';
import { CopyButton } from '#renderer/ui/copy-button.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { formatDate, formatNumber } from '#renderer/ui/formatters.ts';
import type { Icon } from '#renderer/ui/icon.ts';
import { type LogEntry, type RunOutput, useWorkflowStore } from '../store.ts';
import { JsonTree } from './json-tree.tsx';
import { formatOutputJson, normalizeOutput, splitAtMatches } from './output-text.ts';

export function WorkflowTerminal() {
  const height = useWorkflowStore((state) => state.terminalHeight);
  const logs = useWorkflowStore((state) => state.logs);
  const output = useWorkflowStore((state) => state.output);
  const isRunning = useWorkflowStore((state) => state.isRunning);
  const { clearLogs, setTerminalOpen } = useWorkflowStore.getState();
  const [search, setSearch] = useState('');
  const isEmpty = logs.length === 0 && !output;
  return (
    <section
      aria-label="Run log"
      data-side="bottom"
      className="ui-pane @container relative"
      style={{ height }}
    >
      <div
        aria-hidden
        onPointerDown={startResize}
        className="absolute inset-x-0 -top-1 z-1 h-2 cursor-row-resize"
      />
      <header className="ui-pane-header">
        <h2 className="font-semibold">Run log</h2>
        <span className="ml-auto flex w-40 items-center gap-1.5">
          <Search aria-hidden className="size-3.5 shrink-0 text-faint" />
          <Input
            type="search"
            aria-label="Search the run log"
            placeholder="Search"
            className="h-7 text-label"
            value={search}
            onChange={(event) => setSearch(event.target.value)}
          />
        </span>
        <IconButton icon={Eraser} label="Clear" disabled={isEmpty} onClick={clearLogs} />
        <IconButton
          icon={PanelBottomClose}
          label="Close the run log"
          onClick={() => setTerminalOpen(false)}
        />
      </header>
      <div className="min-h-0 flex-1 overflow-y-auto">
        {isEmpty ? (
          <p role="status" className="px-6 py-3 text-muted">
            {isRunning ? 'Running…' : 'Press Run: each block reports here what it did.'}
          </p>
        ) : (
          <div className="grid gap-x-6 gap-y-4 px-6 py-3 @2xl:grid-cols-2">
            <ol className="grid content-start gap-2">
              {logs.map((entry) => (
                <LogLine key={entry.id} entry={entry} search={search} />
              ))}
            </ol>
            {output && <Output output={output} search={search} />}
          </div>
        )}
      </div>
    </section>
  );
}

/** Up makes the log taller, wherever in the window the pointer goes. */
function startResize(event: PointerEvent): void {
  event.preventDefault();
  const { terminalHeight, setTerminalHeight } = useWorkflowStore.getState();
  const onMove = ({ clientY }: globalThis.PointerEvent) =>
    setTerminalHeight(terminalHeight - (clientY - event.clientY));
  const listening = new AbortController();
  const { signal } = listening;
  window.addEventListener('pointermove', onMove, { signal });
  for (const end of ['pointerup', 'pointercancel']) {
    window.addEventListener(end, () => listening.abort(), { signal });
  }
}

function LogLine({ entry, search }: { entry: LogEntry; search: string }) {
  const { title, level, detail, durationMs, createdAt } = entry;
  return (
    <li className="flex gap-2 text-label">
      <LogGlyph level={level} />
      <div className="min-w-0 flex-1">
        <p className="flex gap-2">
          <span className="min-w-0 flex-1 truncate font-medium">
            <HighlightLine line={title} query={search} />
          </span>
          <span title={formatDate(createdAt)} className="shrink-0 text-faint tabular-nums">
            {formatNumber(durationMs)} ms
          </span>
        </p>
        {detail && (
          <p className={cx('wrap-anywhere', level === 'error' ? 'text-destructive' : 'text-muted')}>
            <HighlightLine line={detail} query={search} />
          </p>
        )}
      </div>
    </li>
  );
}

const GLYPHS: Record<LogEntry['level'], { className: string; label: string; icon?: Icon }> = {
  error: { className: 'bg-destructive', label: 'Failed', icon: X },
  success: { className: 'bg-success', label: 'Done', icon: Check },
  info: { className: 'bg-faint', label: 'Note' },
};

function LogGlyph({ level }: { level: LogEntry['level'] }) {
  const { className, label, icon: Mark } = GLYPHS[level];
  return (
    <span
      role="img"
      aria-label={label}
      className={cx('mt-0.5 grid size-3 shrink-0 place-items-center rounded-[3px]', className)}
    >
      {Mark && <Mark aria-hidden className="size-2.5 text-window" />}
    </span>
  );
}

/** An empty line keeps its height. */
function HighlightLine({ line, query }: { line: string; query: string }) {
  const pieces = splitAtMatches(line, query);
  if (pieces.length === 1) return line || ' ';
  return pieces.map((piece, at) =>
    at % 2 === 1 ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: a piece has no other name.
      <mark key={at} className="rounded-[2px] bg-warning/30 text-foreground">
        {piece}
      </mark>
    ) : (
      piece
    ),
  );
}

type View = 'tree' | 'text';

function Output({ output: { title, value }, search }: { output: RunOutput; search: string }) {
  const [view, setView] = useState<View>('tree');
  const text = formatOutputJson(value);
  // Only lines show what matches.
  const isText = view === 'text' || search.trim() !== '';
  return (
    <section aria-label="Output" className="min-w-0">
      <header className="mb-1.5 flex items-center gap-2">
        <h3 className="min-w-0 flex-1 truncate text-label font-medium text-muted">{title}</h3>
        <SegmentedControl<View>
          size="xs"
          aria-label="Show the output as"
          value={isText ? 'text' : 'tree'}
          onValueChange={setView}
          options={[
            { value: 'tree', label: 'Tree' },
            { value: 'text', label: 'JSON' },
          ]}
        />
        <CopyButton text={text} label="output" />
      </header>
      {isText ? (
        <pre className="font-mono text-label wrap-anywhere whitespace-pre-wrap">
          {text.split('\n').map((line, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: lines never move.
            <div key={at}>
              <HighlightLine line={line} query={search} />
            </div>
          ))}
        </pre>
      ) : (
        <JsonTree value={normalizeOutput(value)} />
      )}
    </section>
  );
}
