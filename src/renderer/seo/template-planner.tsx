/** Pages to write: single ones as briefs, and many at once from one phrase with variables. */

import { Layers, Plus } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { counted } from '#common/counted.ts';
import type { SeoProject } from '#common/seo.ts';
import type { ExpandedKeyword, SeoTemplatePreset } from '#common/seo-outreach.ts';
import { useSession } from '#renderer/data/session.ts';
import { useUserApps } from '#renderer/data/user-apps.ts';
import { Button, Input, Textarea } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Field } from '#renderer/ui/field.tsx';
import { formatCompact } from '#renderer/ui/formatters.ts';
import { DashboardPageContent } from '#renderer/ui/layout/page.tsx';
import { DashboardPanel } from '#renderer/ui/layout/panel.tsx';
import {
  Table,
  TableBody,
  TableCell,
  TableEmpty,
  TableHead,
  TableHeader,
  TableRow,
} from '#renderer/ui/layout/table.tsx';
import { useExpandTemplate, useTemplatePresets, useTrackTemplateKeywords } from './data/pages.ts';
import { listedIn } from './keywords/add-keywords.tsx';
import type { Selection } from './keywords/keyword-table.tsx';
import { PickableRow } from './keywords/pickable-row.tsx';
import { BriefCell } from './page-briefs/brief-cell.tsx';
import { PageBriefDialog, type PageBriefSeed } from './page-briefs/brief-dialog.tsx';
import { PageBriefsPanel } from './page-briefs/briefs-panel.tsx';
import { SeoActionError } from './workspace/notices.tsx';
import { linkedApp } from './workspace/project-app.ts';
import { SeoProjectGate } from './workspace/project-gate.tsx';

export const SeoPagesPanel = () => (
  <SeoProjectGate>{(project) => <Pages project={project} />}</SeoProjectGate>
);

function Pages({ project }: { project: SeoProject }) {
  const [seed, setSeed] = useState<PageBriefSeed | null>(null);
  return (
    <DashboardPageContent>
      <PageBriefsPanel
        projectId={project.id}
        action={
          <Button size="sm" onClick={() => setSeed({ keyword: '', sourceKind: 'manual' })}>
            <Plus aria-hidden />
            New brief
          </Button>
        }
      />
      <TemplatePlanner project={project} onBrief={setSeed} />
      <PageBriefDialog projectId={project.id} seed={seed} onClose={() => setSeed(null)} />
    </DashboardPageContent>
  );
}

type Values = Readonly<Record<string, readonly string[]>>;

/** The variables of "best {category} app for {country}", each once. */
const variablesOf = (template: string): string[] => [
  ...new Set([...template.matchAll(/\{\s*([\w-]+)\s*\}/g)].map(([, name = '']) => name)),
];

/** What the linked app tells of itself, from which the service takes it. */
function useAppValues(project: SeoProject): Values {
  const { data: apps = [] } = useUserApps(useSession().userId);
  const app = linkedApp(project, apps);
  return {
    app: app?.app_name ? [app.app_name] : [],
    category: app?.category ? [app.category] : [],
  };
}

type Source = { label: string; isMissing?: boolean };

/** Where a variable's values come from: typed ones count most. */
export function valueSource(
  name: string,
  typed: string,
  presets: readonly SeoTemplatePreset[],
  appValues: Values,
): Source {
  if (typed.trim()) return { label: 'custom values' };
  const preset = presets.find(({ variable }) => variable === name);
  if (preset) return { label: `${preset.label} preset (${preset.values.length})` };
  const count = appValues[name]?.length ?? 0;
  if (count > 0) return { label: `from your app (${count})` };
  return { label: 'no values — type some', isMissing: true };
}

type TemplatePlannerProps = { project: SeoProject; onBrief: (seed: PageBriefSeed) => void };

function TemplatePlanner({ project, onBrief }: TemplatePlannerProps) {
  const [template, setTemplate] = useState('');
  const [typed, setTyped] = useState<Readonly<Record<string, string>>>({});
  const [selection, setSelection] = useState<Selection>(new Set());
  const presets = useTemplatePresets(project.id).data ?? [];
  const appValues = useAppValues(project);
  const expanding = useExpandTemplate();
  const tracking = useTrackTemplateKeywords();
  const run = (event: FormEvent) => {
    event.preventDefault();
    setSelection(new Set());
    const given = Object.entries(typed).map(([name, text]) => [name, listedIn(text)] as const);
    const variables = Object.fromEntries(given.filter(([, values]) => values.length > 0));
    expanding.mutate(
      { projectId: project.id, template, variables },
      {
        onSuccess: ({ rows }) => {
          const worthIt = rows.filter((row) => !row.zeroVolume && !row.alreadyTracked);
          setSelection(new Set(worthIt.map(({ keyword }) => keyword)));
        },
      },
    );
  };
  return (
    <DashboardPanel
      title="Template planner"
      description="One phrase with variables becomes a keyword for each of their values."
    >
      <form onSubmit={run} className="grid gap-4 border-b border-border p-4">
        <div className="flex gap-2">
          <Input
            aria-label="Template"
            placeholder="{app} alternative for {audience}"
            value={template}
            onChange={(event) => setTemplate(event.target.value)}
          />
          <Button
            type="submit"
            variant="soft"
            disabled={template.trim() === ''}
            isBusy={expanding.isPending}
          >
            <Layers aria-hidden />
            Expand
          </Button>
        </div>
        {variablesOf(template).length > 0 && (
          <div className="grid grid-cols-3 gap-4">
            {variablesOf(template).map((name) => (
              <VariableValues
                key={name}
                name={name}
                text={typed[name] ?? ''}
                onChange={(text) => setTyped({ ...typed, [name]: text })}
                source={valueSource(name, typed[name] ?? '', presets, appValues)}
                examples={
                  presets.find(({ variable }) => variable === name)?.values ?? appValues[name] ?? []
                }
              />
            ))}
          </div>
        )}
        <SeoActionError error={expanding.error ?? tracking.error} />
      </form>
      {expanding.data && (
        <>
          <ExpandedTable rows={expanding.data.rows} {...{ selection, setSelection, onBrief }} />
          <div className="flex justify-end border-t border-border p-3">
            <Button
              size="sm"
              variant="soft"
              disabled={selection.size === 0}
              isBusy={tracking.isPending}
              onClick={() =>
                tracking.mutate(
                  { projectId: project.id, keywords: [...selection] },
                  { onSuccess: () => setSelection(new Set()) },
                )
              }
            >
              Track {counted(selection.size, 'keyword')}
            </Button>
          </div>
        </>
      )}
    </DashboardPanel>
  );
}

const SHOWN_EXAMPLES = 4;

type VariableValuesProps = {
  name: string;
  text: string;
  onChange: (text: string) => void;
  source: Source;
  examples: readonly string[];
};

function VariableValues({ name, text, onChange, source, examples }: VariableValuesProps) {
  return (
    <Field
      label={<code>{`{${name}}`}</code>}
      action={
        <span className={cx('text-label', source.isMissing ? 'text-destructive' : 'text-muted')}>
          {source.label}
        </span>
      }
    >
      {(described) => (
        <Textarea
          {...described}
          rows={2}
          placeholder={
            examples.length > 0
              ? `Override: ${examples.slice(0, SHOWN_EXAMPLES).join(', ')}…`
              : 'one per line, or comma separated'
          }
          value={text}
          onChange={(event) => onChange(event.target.value)}
        />
      )}
    </Field>
  );
}

type ExpandedTableProps = {
  rows: readonly ExpandedKeyword[];
  selection: Selection;
  setSelection: (selection: Selection) => void;
  onBrief: (seed: PageBriefSeed) => void;
};

const ExpandedTable = ({ rows, selection, setSelection, onBrief }: ExpandedTableProps) => (
  <Table aria-label="Expanded keywords" containerClassName="max-h-96">
    <TableHeader>
      <TableRow>
        <TableHead>
          <span className="sr-only">Select</span>
        </TableHead>
        <TableHead>Keyword</TableHead>
        <TableHead numeric>Volume</TableHead>
        <TableHead>
          <span className="sr-only">Actions</span>
        </TableHead>
      </TableRow>
    </TableHeader>
    <TableBody>
      {rows.length === 0 && <TableEmpty colSpan={4}>The template gives no keyword.</TableEmpty>}
      {rows.map(({ keyword, searchVolume, zeroVolume, alreadyTracked }) => (
        <PickableRow
          key={keyword}
          keyword={keyword}
          isTracked={alreadyTracked}
          isSelected={selection.has(keyword)}
          onToggle={() => setSelection(selection.symmetricDifference(new Set([keyword])))}
        >
          <TableCell numeric className="text-muted">
            {zeroVolume ? 'nobody searches' : formatCompact(searchVolume)}
          </TableCell>
          <BriefCell keyword={keyword} onBrief={onBrief} />
        </PickableRow>
      ))}
    </TableBody>
  </Table>
);
