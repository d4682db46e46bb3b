/** Made-up conversations that show what coding agents get from Orvanta. */

import { type ReactNode, useState } from 'react';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';

type Tone = 'info' | 'warning' | 'highlight' | 'success';

type ShowcaseLine =
  | { type: 'heading'; text: string }
  | { type: 'row'; keyword: string; vol: number; diff: number; trend: '↑' | '→' }
  | { type: 'issue'; severity: 'high' | 'medium'; text: string }
  | { type: 'score'; label: string; value: number }
  | { type: 'field'; label: string; value: string }
  | { type: 'note'; text: string };

type ShowcaseTab = {
  id: string;
  label: string;
  color: Tone;
  prompt: string;
  lines: readonly ShowcaseLine[];
};

const TABS: readonly ShowcaseTab[] = [
  {
    id: 'keywords',
    label: 'Keyword Research',
    color: 'info',
    prompt: 'Which keywords should my fitness app target in Germany?',
    lines: [
      { type: 'heading', text: 'Best openings in Germany' },
      { type: 'row', keyword: 'home workout', vol: 64, diff: 38, trend: '↑' },
      { type: 'row', keyword: 'stretching plan', vol: 51, diff: 22, trend: '↑' },
      { type: 'row', keyword: 'interval timer', vol: 47, diff: 31, trend: '→' },
      { type: 'note', text: 'All three rank without ads from about 40 installs a day.' },
    ],
  },
  {
    id: 'aso',
    label: 'ASO Audit',
    color: 'warning',
    prompt: 'Audit the store listing of my app Tidepool.',
    lines: [
      { type: 'heading', text: 'Tidepool: Sleep Sounds' },
      { type: 'issue', severity: 'high', text: 'The subtitle repeats two words of the title.' },
      { type: 'issue', severity: 'medium', text: 'The first screenshot shows no benefit.' },
      { type: 'score', label: 'Overall score', value: 61 },
    ],
  },
  {
    id: 'competitor',
    label: 'Competitor Gap',
    color: 'highlight',
    prompt: 'What does Slumberwell rank for that I do not?',
    lines: [
      { type: 'heading', text: 'Keywords of Slumberwell alone' },
      { type: 'row', keyword: 'rain sounds', vol: 72, diff: 44, trend: '↑' },
      { type: 'row', keyword: 'nap timer', vol: 39, diff: 18, trend: '→' },
      { type: 'note', text: '"nap timer" is the easier one: four apps compete for it.' },
    ],
  },
  {
    id: 'metadata',
    label: 'Metadata AI',
    color: 'success',
    prompt: 'Write a better title and subtitle for my habit tracker.',
    lines: [
      { type: 'heading', text: 'Suggested listing' },
      { type: 'field', label: 'Title (29/30)', value: 'Looply: Daily Habit & Routine' },
      { type: 'field', label: 'Subtitle (28/30)', value: 'Build daily routines & goals' },
      { type: 'note', text: 'Covers "habit", "routine", "build" and "goals".' },
    ],
  },
];

export function LoginShowcase() {
  const [tabId, setTabId] = useState(TABS[0]?.id);
  const tab = TABS.find(({ id }) => id === tabId);
  if (!tab) return null;
  return (
    <div className="relative grid w-full max-w-md gap-4">
      <div className="flex flex-wrap justify-center gap-1.5">
        {TABS.map(({ id, label }) => (
          <Button
            key={id}
            variant={id === tabId ? 'outline' : 'ghost'}
            size="sm"
            aria-pressed={id === tabId}
            onClick={() => setTabId(id)}
          >
            {label}
          </Button>
        ))}
      </div>
      <div className="overflow-hidden rounded-panel border border-border bg-card font-mono text-label">
        <div className="flex items-center gap-1.5 border-b border-border px-3 py-2">
          <span className="size-2 rounded-full bg-destructive" />
          <span className="size-2 rounded-full bg-warning" />
          <span className="size-2 rounded-full bg-success" />
          <span className="ml-2 text-muted">Orvanta MCP</span>
        </div>
        <div className="grid min-h-72 content-start gap-4 p-4">
          <Block speaker="You">
            <p>{tab.prompt}</p>
          </Block>
          <Block speaker="Orvanta MCP">
            {tab.lines.map((line) => (
              <Line key={JSON.stringify(line)} line={line} color={tab.color} />
            ))}
          </Block>
        </div>
      </div>
      <p className="text-center text-label text-muted">
        Works with Cursor, Codex, Claude, Windsurf &amp; any MCP client
      </p>
    </div>
  );
}

function Block({ speaker, children }: { speaker: string; children: ReactNode }) {
  return (
    <section className="grid gap-1.5">
      <h2 className="text-muted">{speaker}</h2>
      {children}
    </section>
  );
}

const ACCENT: Readonly<Record<Tone, string>> = {
  info: 'text-info',
  warning: 'text-warning',
  highlight: 'text-highlight',
  success: 'text-success',
};

export function Line({ line, color }: { line: ShowcaseLine; color: Tone }) {
  switch (line.type) {
    case 'heading':
      return <p className="font-medium">{line.text}</p>;
    case 'row':
      return (
        <p className="flex gap-4">
          <span className={cx('flex-1', ACCENT[color])}>{line.keyword}</span>
          <span>vol {line.vol}</span>
          <span>diff {line.diff}</span>
          <span className={line.trend === '↑' ? 'text-success' : 'text-muted'}>{line.trend}</span>
        </p>
      );
    case 'issue': {
      const isHigh = line.severity === 'high';
      return (
        <p
          className={cx(
            'flex gap-2 rounded-control border px-2 py-1',
            isHigh ? 'border-destructive/30 text-destructive' : 'border-warning/30 text-warning',
          )}
        >
          <span aria-hidden>{isHigh ? '●' : '○'}</span>
          {line.text}
        </p>
      );
    }
    case 'score':
      return (
        <p className="flex justify-between">
          {line.label}
          <span className="text-warning">{line.value}/100</span>
        </p>
      );
    case 'field':
      return (
        <p className="grid">
          <span className="text-caption text-muted">{line.label}</span>
          <span className={cx('break-all', ACCENT[color])}>{line.value}</span>
        </p>
      );
    case 'note':
      return <p className="border-t border-border pt-2 text-muted">{line.text}</p>;
    default:
      return null;
  }
}
