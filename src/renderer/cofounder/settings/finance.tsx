/** The company's money, from which briefings reckon burn, runway and margins. */

import { type FormEvent, type ReactNode, useState } from 'react';
import type { MonthlyCost } from '#common/api/ledger.ts';
import { sumsByCurrency } from '#common/figures.ts';
import { useSession } from '#renderer/data/session.ts';
import { useUnsaved } from '#renderer/data/unsaved.ts';
import {
  getUserAppLabel,
  type UserApp,
  useLiveApps,
  useProductApps,
} from '#renderer/data/user-apps.ts';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Failure } from '#renderer/ui/failure.tsx';
import { TextField } from '#renderer/ui/field.tsx';
import { formatCurrencyAmount } from '#renderer/ui/formatters.ts';
import { DashboardPanel } from '#renderer/ui/layout/panel.tsx';
import { DeleteButton } from '#renderer/ui/overlays/delete-button.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Badge, EmptyState, Skeleton } from '#renderer/ui/states.tsx';
import {
  useCreateCost,
  useDeleteCost,
  useFinance,
  useUpdateCost,
  useUpdateFinance,
} from '../data/ledger.ts';
import { usePreferences, useUpdatePreferences } from '../data/preferences.ts';
import { AppChoice } from './app-choice.tsx';
import { NumberField } from './number-field.tsx';
import { toNum, toText } from './typed-number.ts';

const FIRST_CURRENCY = 'USD';

export function FinanceTab() {
  const { userId } = useSession();
  const apps = useLiveApps(userId).data ?? [];
  const products = useProductApps(userId).data ?? [];
  return (
    <div className="grid gap-4">
      <p className="text-muted">
        Give your co-founder a P&L brain. Cash and costs combine with the ad spend and subscription
        data it already collects to compute{' '}
        <strong className="font-medium text-foreground">
          CAC, LTV, payback, contribution margin, burn, and runway
        </strong>
        . Cash and runway are company-wide; a cost can be shared or tied to one app (for per-app
        margins).
      </p>
      <QueryView
        query={useFinance()}
        loading={<Placeholders />}
        failure="Couldn't load finance data"
        dense
      >
        {({ finance, costs }) => (
          <>
            <CashCard
              cashOnHand={finance?.cashOnHand ?? null}
              currency={finance?.currency ?? FIRST_CURRENCY}
              hasRunway={products.length <= 1}
            />
            <CostsCard costs={costs} apps={apps} currency={finance?.currency ?? FIRST_CURRENCY} />
            <ThresholdsCard />
          </>
        )}
      </QueryView>
    </div>
  );
}

const Placeholders = () => (
  <>
    <Skeleton className="h-36 rounded-panel" />
    <Skeleton className="h-72 rounded-panel" />
  </>
);

/** A field's text, which begins anew whenever somebody stores another value. */
function useStoredText(stored: string): [text: string, setText: (text: string) => void] {
  const [state, setState] = useState({ stored, text: stored });
  if (state.stored !== stored) setState({ stored, text: stored });
  return [state.text, (text) => setState({ stored, text })];
}

type CashCardProps = {
  cashOnHand: number | null;
  currency: string;
  /** A briefing knows the revenue of its own app alone. */
  hasRunway: boolean;
};

function CashCard({ cashOnHand, currency: storedCurrency, hasRunway }: CashCardProps) {
  const [amount, setAmount] = useStoredText(toText(cashOnHand));
  const [currency, setCurrency] = useStoredText(storedCurrency);
  const update = useUpdateFinance();
  const cash = toNum(amount);
  return (
    <FormCard
      title="Cash on hand"
      help={
        hasRunway
          ? 'Your current bank/runway balance. Runway = cash ÷ monthly burn.'
          : 'Your current bank balance. Briefings reckon a runway only while you have one app; with several they tell the margin of each.'
      }
      isDirty={cash !== undefined && (cash !== cashOnHand || currency !== storedCurrency)}
      isSaving={update.isPending}
      error={update.error}
      onSave={() =>
        update.mutate({ cashOnHand: cash, currency: currency.trim() || FIRST_CURRENCY })
      }
    >
      <div className="min-w-0 flex-1">
        <NumberField label="Amount" placeholder="e.g. 42000" text={amount} onChange={setAmount} />
      </div>
      <div className="w-24">
        <TextField
          label="Currency"
          placeholder={FIRST_CURRENCY}
          value={currency}
          onChange={(text) => setCurrency(text.toUpperCase().slice(0, 4))}
        />
      </div>
    </FormCard>
  );
}

function ThresholdsCard() {
  const { data: preferences } = usePreferences();
  const floor = preferences?.runwayFloorMonths ?? null;
  const ceiling = preferences?.paybackCeilingMonths ?? null;
  const [floorText, setFloorText] = useStoredText(toText(floor));
  const [ceilingText, setCeilingText] = useStoredText(toText(ceiling));
  const update = useUpdatePreferences();
  const runwayFloorMonths = toNum(floorText);
  const paybackCeilingMonths = toNum(ceilingText);
  const isReadable = runwayFloorMonths !== undefined && paybackCeilingMonths !== undefined;
  return (
    <FormCard
      title="Alert thresholds"
      help="Your co-founder raises an urgent briefing when runway drops below the floor (default 6) or CAC payback climbs past the ceiling (default 18)."
      isDirty={
        // Before the stored ones are there, an empty field says nothing.
        preferences !== undefined &&
        isReadable &&
        (runwayFloorMonths !== floor || paybackCeilingMonths !== ceiling)
      }
      isSaving={update.isPending}
      error={update.error}
      onSave={() => isReadable && update.mutate({ runwayFloorMonths, paybackCeilingMonths })}
    >
      <div className="min-w-0 flex-1">
        <NumberField
          label="Runway floor (months)"
          placeholder="6"
          text={floorText}
          onChange={setFloorText}
        />
      </div>
      <div className="min-w-0 flex-1">
        <NumberField
          label="Payback ceiling (months)"
          placeholder="18"
          text={ceilingText}
          onChange={setCeilingText}
        />
      </div>
    </FormCard>
  );
}

type FormCardProps = {
  title: string;
  help: string;
  isDirty: boolean;
  isSaving: boolean;
  error: Error | null;
  onSave: () => void;
  children: ReactNode;
};

function FormCard({ title, help, isDirty, isSaving, error, onSave, children }: FormCardProps) {
  const save = (event: FormEvent) => {
    event.preventDefault();
    onSave();
  };
  return (
    <DashboardPanel title={title} className="bg-card">
      <form onSubmit={save} className="grid gap-3 p-4">
        <div className="flex items-end gap-3">
          {children}
          <Button type="submit" disabled={!isDirty} isBusy={isSaving}>
            Save
          </Button>
        </div>
        <p className="text-label text-muted">{help}</p>
        <Failure error={error} />
      </form>
    </DashboardPanel>
  );
}

type CostsCardProps = {
  costs: readonly MonthlyCost[];
  apps: readonly UserApp[];
  /** Of what is added next. */
  currency: string;
};

function CostsCard({ costs, apps, currency }: CostsCardProps) {
  const active = costs.filter((cost) => cost.active);
  const totals = sumsByCurrency(
    active.map((cost) => ({ amount: cost.monthlyAmount, currency: cost.currency })),
  ).map((total) => formatCurrencyAmount(total.amount, total.currency));
  return (
    <DashboardPanel
      title="Monthly costs"
      action={<Badge variant="muted">{totals.join(' + ') || 0} / mo</Badge>}
      className="bg-card"
    >
      <AddCost apps={apps} currency={currency} />
      {costs.length === 0 ? (
        <EmptyState
          tone="plain"
          dense
          title="No costs yet"
          description="Add fixed/variable lines (infra, tools, contractors) so burn and runway reflect reality."
        />
      ) : (
        <ul className="divide-y divide-border">
          {costs.map((cost) => (
            <CostRow
              key={cost.id}
              cost={cost}
              app={apps.find(({ app_id }) => String(app_id) === cost.appId)}
            />
          ))}
        </ul>
      )}
    </DashboardPanel>
  );
}

function whoseCost({ appId }: MonthlyCost, app: UserApp | undefined): string {
  if (!appId) return 'Shared';
  return app ? getUserAppLabel(app) : 'App-specific';
}

function CostRow({ cost, app }: { cost: MonthlyCost; app: UserApp | undefined }) {
  const { id, label, monthlyAmount, currency, category, active } = cost;
  const update = useUpdateCost();
  const remove = useDeleteCost();
  const look = active ? undefined : 'opacity-50';
  return (
    <li className="py-1.5 pr-2 pl-4">
      <div className="flex items-center gap-2">
        <span className={cx('grid min-w-0 flex-1', look)}>
          <span className="truncate font-medium" title={label}>
            {label}
          </span>
          <span className="truncate text-caption text-muted">
            {[whoseCost(cost, app), category].filter(Boolean).join(' · ')}
          </span>
        </span>
        <span className={cx('mr-2 text-label tabular-nums', look)}>
          {formatCurrencyAmount(monthlyAmount, currency)}/mo
        </span>
        <Button
          variant="ghost"
          size="xs"
          className="w-16"
          disabled={update.isPending}
          onClick={() => update.mutate({ id, active: !active })}
        >
          {active ? 'Pause' : 'Resume'}
        </Button>
        <DeleteButton
          label="Remove"
          confirmLabel="Remove"
          title="Remove this cost?"
          description="It no longer counts toward your monthly costs."
          run={() => remove.mutateAsync({ id })}
        />
      </div>
      <Failure error={update.error} />
    </li>
  );
}

function AddCost({ apps, currency }: Pick<CostsCardProps, 'apps' | 'currency'>) {
  const [label, setLabel] = useUnsaved('cost', '');
  const [amount, setAmount] = useUnsaved('cost a month', '');
  const [appId, setAppId] = useUnsaved<string | null>('cost app', null);
  const { mutateAsync, isPending, error } = useCreateCost();
  const monthlyAmount = toNum(amount);
  const isValid = label.trim() !== '' && typeof monthlyAmount === 'number';

  function add(event: FormEvent) {
    event.preventDefault();
    if (!isValid || isPending) return;
    const clear = () => {
      setLabel('');
      setAmount('');
      setAppId(null);
    };
    // Also when the page was left meanwhile, or it would be offered to be added again.
    mutateAsync({ label: label.trim(), monthlyAmount, currency, appId }).then(
      clear,
      () => undefined,
    );
  }

  return (
    <form onSubmit={add} className="grid gap-2 border-b border-border p-4">
      <div className="flex flex-wrap gap-2">
        <Input
          aria-label="What it is for"
          placeholder="e.g. Supabase"
          className="min-w-35 flex-1"
          value={label}
          onChange={(event) => setLabel(event.target.value)}
        />
        <Input
          aria-label="Amount a month"
          aria-invalid={monthlyAmount === undefined}
          inputMode="decimal"
          placeholder={`${currency === 'USD' ? '$' : currency}/mo`}
          className="w-24"
          value={amount}
          onChange={(event) => setAmount(event.target.value)}
        />
        {apps.length > 0 && (
          <AppChoice
            apps={apps}
            value={appId}
            onChange={setAppId}
            none={['Shared (company-wide)', 'Shared']}
          />
        )}
        <Button type="submit" variant="soft" disabled={!isValid} isBusy={isPending}>
          Add
        </Button>
      </div>
      <Failure error={error} />
    </form>
  );
}
