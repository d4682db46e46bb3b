/** The company's cash and its monthly costs: what burn, runway and margins are reckoned from. */

import type { CostChanges, CostInput, Finance, MonthlyCost } from '#common/api/ledger.ts';
import { unlessRefused } from '#common/database.ts';
import { cutText } from '#common/short-text.ts';
import { supabase } from '#server/database/client.ts';

const MAX_LABEL_CHARS = 120;
const DEFAULT_CURRENCY = 'USD';

const FINANCE_COLUMNS =
  'ownerEmail:owner_email, cashOnHand:cash_on_hand, currency, runwayLowActive:runway_low_active, paybackDegradingActive:payback_degrading_active, updatedAt:updated_at';
const COST_COLUMNS =
  'id, ownerEmail:owner_email, appId:app_id, label, monthlyAmount:monthly_amount, currency, category, active, createdAt:created_at, updatedAt:updated_at';

type FinanceSignals = Pick<Finance, 'runwayLowActive' | 'paybackDegradingActive'>;

const finances = () => supabase.from('cofounder_finance');
const costs = () => supabase.from('cofounder_costs');

type FinanceRow = Omit<Finance, 'currency'> & { currency: string | null };

const toFinance = (row: FinanceRow): Finance => ({
  ...row,
  currency: row.currency ?? DEFAULT_CURRENCY,
});

/** Null for an owner who has told nothing yet. */
export async function getFinance(ownerEmail: string): Promise<Finance | null> {
  const { data } = await finances()
    .select(FINANCE_COLUMNS)
    .eq('owner_email', ownerEmail)
    .maybeSingle();
  return data && toFinance(data);
}

/** Cash whose currency nobody names is in US dollars. */
export async function upsertFinance(
  ownerEmail: string,
  { cashOnHand, currency }: { cashOnHand?: number | null; currency?: string | null | undefined },
): Promise<Finance> {
  const { data } = await finances()
    .upsert(
      {
        owner_email: ownerEmail,
        ...(cashOnHand !== undefined && { cash_on_hand: cashOnHand }),
        currency: currency?.toUpperCase() || DEFAULT_CURRENCY,
        updated_at: new Date().toISOString(),
      },
      { onConflict: 'owner_email' },
    )
    .select(FINANCE_COLUMNS)
    .single();
  return toFinance(data);
}

/** So that each warning is given once, until what it warns of has passed. */
export async function setFinanceSignalFlags(
  ownerEmail: string,
  { runwayLowActive, paybackDegradingActive }: Partial<FinanceSignals>,
): Promise<void> {
  await finances().upsert(
    {
      owner_email: ownerEmail,
      ...(runwayLowActive !== undefined && { runway_low_active: runwayLowActive }),
      ...(paybackDegradingActive !== undefined && {
        payback_degrading_active: paybackDegradingActive,
      }),
      updated_at: new Date().toISOString(),
    },
    { onConflict: 'owner_email' },
  );
}

/** Newest first. */
export async function listCosts(
  ownerEmail: string,
  { activeOnly = false }: { activeOnly?: boolean } = {},
): Promise<MonthlyCost[]> {
  const listed = costs().select(COST_COLUMNS).eq('owner_email', ownerEmail);
  if (activeOnly) listed.eq('active', true);
  const { data } = await listed
    .order('created_at', { ascending: false })
    .overrideTypes<MonthlyCost>();
  return data;
}

export async function createCost({
  ownerEmail,
  label,
  monthlyAmount,
  currency,
  category = null,
  appId = null,
}: CostInput & { ownerEmail: string }): Promise<MonthlyCost> {
  const { data } = await costs()
    .insert({
      owner_email: ownerEmail,
      app_id: appId,
      label: cutText(label, MAX_LABEL_CHARS),
      monthly_amount: monthlyAmount,
      currency: currency?.toUpperCase() || DEFAULT_CURRENCY,
      category,
    })
    .select(COST_COLUMNS)
    .overrideTypes<MonthlyCost>()
    .single();
  return data;
}

/** Null when the owner has none with this id. */
export async function updateCost(
  id: string,
  ownerEmail: string,
  { label, monthlyAmount, currency, category, active, appId }: CostChanges,
): Promise<MonthlyCost | null> {
  const change = costs()
    .update({
      ...(label !== undefined && { label: cutText(label, MAX_LABEL_CHARS) }),
      ...(monthlyAmount !== undefined && { monthly_amount: monthlyAmount }),
      ...(currency && { currency: currency.toUpperCase() }),
      ...(category !== undefined && { category }),
      ...(active !== undefined && { active }),
      ...(appId !== undefined && { app_id: appId }),
      updated_at: new Date().toISOString(),
    })
    .eq('id', id)
    .eq('owner_email', ownerEmail)
    .select(COST_COLUMNS)
    .overrideTypes<MonthlyCost>()
    .maybeSingle();
  return (await unlessRefused('no such value', change))?.data ?? null;
}

export async function deleteCost(id: string, ownerEmail: string): Promise<void> {
  await unlessRefused('no such value', costs().delete().eq('id', id).eq('owner_email', ownerEmail));
}

export type OwnerFinance = FinanceSignals & {
  cashOnHand: number | null;
  currency: string;
  /** Those that are paid at present. */
  costs: Pick<MonthlyCost, 'appId' | 'monthlyAmount' | 'currency'>[];
  hasCosts: boolean;
  hasCash: boolean;
};

/** What a briefing reckons with. */
export async function loadOwnerFinance(ownerEmail: string): Promise<OwnerFinance> {
  const [finance, active] = await Promise.all([
    getFinance(ownerEmail),
    listCosts(ownerEmail, { activeOnly: true }),
  ]);
  const cashOnHand = finance?.cashOnHand ?? null;
  return {
    cashOnHand,
    currency: finance?.currency ?? DEFAULT_CURRENCY,
    costs: active.map(({ appId, monthlyAmount, currency }) => ({ appId, monthlyAmount, currency })),
    runwayLowActive: finance?.runwayLowActive ?? false,
    paybackDegradingActive: finance?.paybackDegradingActive ?? false,
    hasCosts: active.length > 0,
    hasCash: cashOnHand !== null,
  };
}
