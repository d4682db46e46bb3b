import { type FormEvent, useState } from 'react';
import type { SeoProject, SeoProjectFields } from '#common/seo.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { Choice } from '#renderer/ui/choice.tsx';
import { Button, Input, Switch } from '#renderer/ui/controls.tsx';
import { formatUsd } from '#renderer/ui/formatters.ts';
import { DashboardPanel } from '#renderer/ui/layout/panel.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { SettingsRow } from '#renderer/ui/settings-page.tsx';
import { useDeleteSeoProject, useUpdateSeoProject } from '../data/projects.ts';
import { useIsLocalSeo } from '../mode.ts';
import { PRICES } from '../prices.ts';
import { useSeoProjectContext } from '../workspace/context.tsx';
import { AboutProduct, HostedSwitches, TextField } from '../workspace/hosted-fields.tsx';
import { SeoActionError } from '../workspace/notices.tsx';
import { draftOf, fieldsOfDraft, ProjectFields } from '../workspace/project-fields.tsx';

const INTERVALS = [
  { value: '24', label: 'Every day' },
  { value: '72', label: 'Every 3 days' },
  { value: '168', label: 'Every week' },
] as const;

type Rules = Pick<
  SeoProjectFields,
  | 'enabled'
  | 'scanIntervalHours'
  | 'dataPoolEnabled'
  | 'outreachEnabled'
  | 'outreachAutopilot'
  | 'productDescription'
  | 'targetAudience'
  | 'outreachPersona'
>;

const rulesOf = (project: SeoProject): Rules => ({
  enabled: project.enabled,
  scanIntervalHours: project.scanIntervalHours,
  dataPoolEnabled: project.dataPoolEnabled,
  outreachEnabled: project.outreachEnabled,
  outreachAutopilot: project.outreachAutopilot,
  productDescription: project.productDescription,
  targetAudience: project.targetAudience,
  outreachPersona: project.outreachPersona,
});

/** Null for what is no amount: nothing typed isn't "no limit". */
function centsOf(dollars: string): number | null {
  const amount = Number.parseFloat(dollars.replace(',', '.'));
  return amount >= 0 ? Math.round(amount * 100) : null;
}

type ProjectSettingsProps = { project: SeoProject; apps: readonly UserApp[] };

export function ProjectSettings({ project, apps }: ProjectSettingsProps) {
  const { navigate } = useSeoProjectContext();
  const isLocal = useIsLocalSeo();
  const [draft, setDraft] = useState(() => draftOf(project));
  const [rules, setRules] = useState(() => rulesOf(project));
  const [budget, setBudget] = useState(() => String(project.dailyProviderBudgetCents / 100));
  const saving = useUpdateSeoProject();
  const deleting = useDeleteSeoProject();
  const budgetCents = centsOf(budget);
  const isDirty =
    JSON.stringify([draft, rules]) !== JSON.stringify([draftOf(project), rulesOf(project)]) ||
    budgetCents !== project.dailyProviderBudgetCents;
  const change = (part: Partial<Rules>) => setRules({ ...rules, ...part });
  const save = (event: FormEvent) => {
    event.preventDefault();
    if (budgetCents === null) return;
    const fields = fieldsOfDraft(draft, apps, project);
    saving.mutate(
      { id: project.id, ...fields, ...rules, dailyProviderBudgetCents: budgetCents },
      // An address may have been completed.
      { onSuccess: (saved) => setDraft(draftOf(saved.project)) },
    );
  };
  const toggle = (key: 'enabled' | 'outreachAutopilot') => ({
    checked: rules[key],
    onCheckedChange: (checked: boolean) => change({ [key]: checked }),
  });
  return (
    <DashboardPanel title="Project" className="bg-card">
      <form onSubmit={save} className="grid gap-4 p-4">
        <ProjectFields draft={draft} onChange={setDraft} apps={apps} />
        <div className="ui-settings-rows border-t border-border pt-4">
          <SettingsRow
            label="Regular scans"
            hint={
              isLocal
                ? `They begin with the first that you start yourself. 100 keywords cost ${formatUsd(100 * PRICES.check)} each time.`
                : 'Positions refresh without you.'
            }
          >
            <span className="flex items-center gap-3">
              {rules.enabled && (
                <Choice
                  aria-label="How often"
                  options={INTERVALS}
                  value={String(rules.scanIntervalHours) as (typeof INTERVALS)[number]['value']}
                  onChange={(hours) => change({ scanIntervalHours: Number(hours) })}
                />
              )}
              <Switch aria-label="Regular scans" {...toggle('enabled')} />
            </span>
          </SettingsRow>
          <SettingsRow
            label="Daily data budget"
            hint="In US dollars: scans stop buying when it is spent. 0 sets no limit."
          >
            <Input
              aria-label="Daily data budget"
              inputMode="decimal"
              aria-invalid={budgetCents === null}
              value={budget}
              onChange={(event) => setBudget(event.target.value)}
              className="w-24 text-right tabular-nums"
            />
          </SettingsRow>
          {!isLocal && (
            <>
              <HostedSwitches fields={rules} onChange={change} />
              {rules.outreachEnabled && (
                <SettingsRow
                  label="Send pitches by themselves"
                  hint="Without it you approve each one."
                >
                  <Switch
                    aria-label="Send pitches by themselves"
                    {...toggle('outreachAutopilot')}
                  />
                </SettingsRow>
              )}
            </>
          )}
        </div>
        {!isLocal && (
          <div className="grid gap-3">
            <AboutProduct fields={rules} onChange={change} />
            <TextField
              label="Who writes the pitches"
              text={rules.outreachPersona}
              onChange={(outreachPersona) => change({ outreachPersona })}
            />
          </div>
        )}
        <SeoActionError error={saving.error} />
        <div className="flex justify-between gap-2">
          <ConfirmDialog
            trigger={
              <Button variant="ghost" className="text-destructive">
                Delete project…
              </Button>
            }
            title={`Delete ${project.name}?`}
            description="Its keywords, positions and reports go too."
            run={() =>
              deleting.mutateAsync({ id: project.id }).then(() => navigate('overview', {}))
            }
          />
          <Button
            type="submit"
            disabled={!isDirty || draft.name.trim() === '' || budgetCents === null}
            isBusy={saving.isPending}
          >
            Save
          </Button>
        </div>
      </form>
    </DashboardPanel>
  );
}
