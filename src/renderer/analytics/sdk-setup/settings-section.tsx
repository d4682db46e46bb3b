import { ArrowDown, ArrowUp, Plus, X } from 'lucide-react';
import { type FormEvent, type ReactNode, useState } from 'react';
import type { AnalyticsSettings } from '#common/analytics.ts';
import { useKeptChoice } from '#renderer/data/kept-choice.ts';
import { Choice } from '#renderer/ui/choice.tsx';
import { Button, Input, Switch } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { Field } from '#renderer/ui/field.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Skeleton } from '#renderer/ui/states.tsx';
import { useAnalyticsSettings, useUpdateAnalyticsSettings } from '../data/source.ts';
import { stepLabel } from '../funnel-shapes.ts';
import { Section } from '../view-kit.tsx';
import { zones } from './guides.ts';

const DEFAULT_FUNNEL = ['first_open', 'screen:Paywall', 'trial_started', 'trial_converted'];

type SettingsSectionProps = { appId: string; canManage: boolean };

export function SettingsSection({ appId, canManage }: SettingsSectionProps) {
  const query = useAnalyticsSettings(appId);
  return (
    <Section title="Analytics settings" className="h-auto!" bodyClassName="p-4 pt-2">
      <QueryView query={query} dense loading={<Skeleton className="h-48 w-full" />}>
        {(settings) => <SettingsForm settings={settings} {...{ appId, canManage }} />}
      </QueryView>
    </Section>
  );
}

function SettingsForm({
  appId,
  canManage,
  settings,
}: SettingsSectionProps & { settings: AnalyticsSettings }) {
  const stored = {
    ...settings,
    funnel: settings.funnel.length > 0 ? settings.funnel : DEFAULT_FUNNEL,
  };
  const of = JSON.stringify(stored);
  // What isn't saved yet is still there after a look at the figures.
  const [kept, keep] = useKeptChoice(`analytics settings ${appId}`, { of, form: stored });
  const form = kept.of === of ? kept.form : stored;
  const setForm = (changed: AnalyticsSettings) => keep({ of, form: changed });
  const update = useUpdateAnalyticsSettings(appId);
  const isChanged = JSON.stringify(form) !== of;
  const canSave = canManage && isChanged && !update.isPending && form.funnel.length > 0;
  return (
    <div className="grid gap-4">
      <Field
        label="Activation funnel"
        hint="Names of events, or screen: and a screen's name. In the order in which people reach them."
      >
        {(described) => (
          <FunnelSteps
            {...described}
            steps={form.funnel}
            onChange={(funnel) => setForm({ ...form, funnel })}
            disabled={!canManage}
          />
        )}
      </Field>
      <Field label="Time zone" hint="Days and hours are cut by it.">
        {(control) => (
          <Choice
            {...control}
            className="w-full"
            value={form.timeZone}
            onChange={(timeZone) => canManage && setForm({ ...form, timeZone })}
            options={zones(settings.timeZone).map((value) => ({
              value,
              label: value.replaceAll('_', ' '),
            }))}
          />
        )}
      </Field>
      <Field label="Tell me about every sale">
        {(control) => (
          <Switch
            {...control}
            checked={form.notifySales}
            disabled={!canManage}
            onCheckedChange={(notifySales) => setForm({ ...form, notifySales })}
          />
        )}
      </Field>
      <Failure error={update.error} />
      {canManage && (
        <Button
          size="sm"
          className="justify-self-start"
          disabled={!canSave}
          onClick={() => update.mutate(form)}
        >
          {update.isPending ? 'Saving…' : 'Save'}
        </Button>
      )}
    </div>
  );
}

type FunnelStepsProps = {
  /** Of the field in which a new step is typed. */
  id: string;
  steps: readonly string[];
  onChange: (steps: string[]) => void;
  disabled: boolean;
};

function FunnelSteps({ steps, onChange, disabled, ...described }: FunnelStepsProps) {
  const [typed, setTyped] = useState('');
  const step = typed.trim();
  const canAdd = step !== '' && !steps.includes(step);
  const add = (event: FormEvent) => {
    event.preventDefault();
    if (!canAdd) return;
    onChange([...steps, step]);
    setTyped('');
  };
  const moveUp = (place: number) =>
    onChange(steps.with(place - 1, steps[place] ?? '').with(place, steps[place - 1] ?? ''));
  return (
    <div className="grid gap-2">
      <ol className="grid divide-y divide-border rounded-control border border-border">
        {steps.map((name, place) => {
          const { text, isScreen } = stepLabel(name);
          return (
            <li key={name} className="flex h-9 items-center gap-2 pr-1 pl-3">
              <span className="w-4 text-label text-muted tabular-nums">{place + 1}</span>
              <span className="min-w-0 flex-1 truncate" title={name}>
                {text}
                {isScreen && <span className="text-label text-muted"> · screen</span>}
              </span>
              {!disabled && (
                <>
                  <StepButton
                    label={`Move ${text} up`}
                    disabled={place === 0}
                    onClick={() => moveUp(place)}
                  >
                    <ArrowUp aria-hidden />
                  </StepButton>
                  <StepButton
                    label={`Move ${text} down`}
                    disabled={place === steps.length - 1}
                    onClick={() => moveUp(place + 1)}
                  >
                    <ArrowDown aria-hidden />
                  </StepButton>
                  <StepButton
                    label={`Remove ${text}`}
                    onClick={() => onChange(steps.filter((other) => other !== name))}
                  >
                    <X aria-hidden />
                  </StepButton>
                </>
              )}
            </li>
          );
        })}
      </ol>
      <form onSubmit={add} className="flex gap-2">
        <Input
          {...described}
          placeholder="screen:Onboarding"
          value={typed}
          disabled={disabled}
          onChange={(event) => setTyped(event.target.value)}
        />
        <Button type="submit" variant="outline" disabled={disabled || !canAdd}>
          <Plus aria-hidden />
          Add step
        </Button>
      </form>
    </div>
  );
}

type StepButtonProps = {
  label: string;
  disabled?: boolean;
  onClick: () => void;
  children: ReactNode;
};

const StepButton = ({ label, children, ...rest }: StepButtonProps) => (
  <Button variant="ghost" size="icon-xs" aria-label={label} title={label} {...rest}>
    {children}
  </Button>
);
