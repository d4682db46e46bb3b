import { type FormEvent, useState } from 'react';
import {
  GOAL_METRICS,
  type Goal,
  type GoalMetric,
  METRIC_LABELS,
  PORTFOLIO_GOAL_METRICS,
} from '#common/api/ledger.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { Choice } from '#renderer/ui/choice.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { Field, TextField } from '#renderer/ui/field.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { DialogAnswers } from '#renderer/ui/overlays/dialog-answers.tsx';
import { useCreateGoal, useUpdateGoal } from '../data/ledger.ts';
import { AppField } from './app-choice.tsx';
import { NumberField } from './number-field.tsx';
import { toNum, toText } from './typed-number.ts';

const METRIC_HINTS: Readonly<Record<GoalMetric, string>> = {
  downloads: 'All downloads from the day on that the goal was set.',
  mrr: 'Monthly recurring revenue.',
  revenue: 'Of seven days.',
  ltv_cac: 'What a customer brings, for each dollar that winning one costs.',
};

type GoalDialogProps = {
  apps: readonly UserApp[];
  /** Null for a new one. What it counts, and for which app, stays as it is. */
  existing: Goal | null;
  onClose: () => void;
};

export function GoalDialog({ apps, existing, onClose }: GoalDialogProps) {
  const [appId, setAppId] = useState(apps[0] ? String(apps[0].app_id) : null);
  const offered = appId ? GOAL_METRICS : PORTFOLIO_GOAL_METRICS;
  const [picked, setMetric] = useState<GoalMetric>('downloads');
  const metric = offered.includes(picked) ? picked : 'downloads';
  const [label, setLabel] = useState(existing?.label ?? '');
  const [target, setTarget] = useState(toText(existing?.targetValue));
  const [baseline, setBaseline] = useState(toText(existing?.baselineValue));
  const [current, setCurrent] = useState(toText(existing?.currentValue));
  const [deadline, setDeadline] = useState(existing?.deadline.slice(0, 10) ?? '');
  const create = useCreateGoal();
  const update = useUpdateGoal();
  const isSaving = create.isPending || update.isPending;
  const error = create.error ?? update.error;

  const targetValue = toNum(target);
  const baselineValue = toNum(baseline);
  const currentValue = toNum(current);
  const isValid =
    typeof targetValue === 'number' &&
    baselineValue !== undefined &&
    currentValue !== undefined &&
    deadline !== '';

  function submit(event: FormEvent) {
    event.preventDefault();
    if (!isValid || isSaving) return;
    const values = { label: label.trim() || null, targetValue, baselineValue, deadline };
    const done = { onSuccess: onClose };
    if (existing) update.mutate({ ...values, id: existing.id, currentValue }, done);
    else create.mutate({ ...values, metric, appId, scope: appId ? 'app' : 'portfolio' }, done);
  }

  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && !isSaving && onClose()}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{existing ? 'Edit goal' : 'New goal'}</DialogTitle>
          <DialogDescription>
            {existing
              ? `${METRIC_LABELS[existing.metric]}: ${METRIC_HINTS[existing.metric]}`
              : 'A number to reach by a day, for one app or for all of them together.'}
          </DialogDescription>
        </DialogHeader>
        <form onSubmit={submit} className="grid gap-4">
          <div className="grid grid-cols-2 items-start gap-4">
            {!existing && (
              <>
                <Field label="What counts" hint={METRIC_HINTS[metric]}>
                  {(described) => (
                    <Choice
                      {...described}
                      options={offered.map((value) => ({ value, label: METRIC_LABELS[value] }))}
                      value={metric}
                      onChange={setMetric}
                      className="w-full"
                    />
                  )}
                </Field>
                <AppField
                  label="For"
                  apps={apps}
                  value={appId}
                  onChange={setAppId}
                  none={['Portfolio (all apps)', 'Portfolio']}
                />
              </>
            )}
            <NumberField label="Target" text={target} onChange={setTarget} />
            <NumberField
              label="Starting point"
              hint={`${(existing?.metric ?? metric) === 'downloads' ? '0' : 'What is measured first,'} when left empty.`}
              text={baseline}
              onChange={setBaseline}
            />
            <TextField label="Deadline" type="date" value={deadline} onChange={setDeadline} />
            {existing && (
              <NumberField
                label="Where it stands now"
                hint="The starting point when left empty."
                text={current}
                onChange={setCurrent}
              />
            )}
            <div className={existing ? 'col-span-2' : undefined}>
              <TextField
                label="Name (optional)"
                maxLength={120}
                placeholder="e.g. 10,000 MRR by end of Q3"
                value={label}
                onChange={setLabel}
              />
            </div>
          </div>
          <Failure error={error} />
          <DialogAnswers isPending={isSaving} disabled={!isValid}>
            {existing ? 'Save' : 'Create goal'}
          </DialogAnswers>
        </form>
      </DialogContent>
    </Dialog>
  );
}
