/**
 * A change of the listing is measured for two weeks, in which no further one is proposed: nobody could
 * tell which of them did it.
 */

import type { ExternalAction } from '#common/action-schemas.ts';
import { isDraftReference } from '#common/action-types.ts';
import { fieldsOf } from '#common/loose-values.ts';
import { timeDaysAgo } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import type { SkippedAction } from './action-model/action-queue.ts';
import { daysSince, snapshotsOf } from './metadata-memory.ts';
import { FOLLOW_UP_DAYS } from './outcome-window.ts';

export type MetadataExperimentState = {
  inCooldown: boolean;
  cooldownDaysRemaining: number | null;
  lastAppliedAt: string | null;
  /** Null for a change that no action explains. */
  lastField: string | null;
  pendingMeasurement: boolean;
  daysSinceLastChange: number | null;
};

export async function getMetadataExperimentState(
  ownerEmail: string,
  appId: string,
  country: string,
): Promise<MetadataExperimentState> {
  const since = timeDaysAgo(FOLLOW_UP_DAYS);
  const [{ data: changes }, { data: unmeasured }] = await Promise.all([
    supabase
      .from('cofounder_actions')
      .select('applied_at, payload, external_id')
      .eq('owner_email', ownerEmail)
      .eq('app_id', appId)
      .eq('action_type', 'asc_metadata_update')
      .eq('status', 'applied')
      .gte('applied_at', since)
      .order('applied_at', { ascending: false })
      .overrideTypes<{ applied_at: string }>(),
    supabase
      .from('cofounder_memory_episodes')
      .select('id')
      .eq('owner_email', ownerEmail)
      .eq('app_id', appId)
      .is('observed_outcome', null)
      .gte('created_at', since)
      .limit(1)
      .maybeSingle(),
  ]);
  const pendingMeasurement = unmeasured !== null;
  const applied = changes.find(({ external_id }) => !isDraftReference(external_id));
  if (applied) {
    const { field } = fieldsOf(applied.payload);
    return {
      ...cooldownSince(applied.applied_at),
      lastField: typeof field === 'string' ? field : null,
      pendingMeasurement,
    };
  }
  const { data: snapshots } = await snapshotsOf(ownerEmail, appId, country).limit(2);
  const [newer, older] = snapshots;
  if (newer && older && newer.fingerprint !== older.fingerprint) {
    const cooldown = cooldownSince(newer.snapshot_date);
    if (cooldown.inCooldown) return { ...cooldown, lastField: null, pendingMeasurement };
  }
  return { ...NO_CHANGE, pendingMeasurement };
}

const NO_CHANGE: MetadataExperimentState = {
  inCooldown: false,
  cooldownDaysRemaining: null,
  lastAppliedAt: null,
  lastField: null,
  pendingMeasurement: false,
  daysSinceLastChange: null,
};

function cooldownSince(lastAppliedAt: string) {
  const daysSinceLastChange = daysSince(lastAppliedAt);
  return {
    inCooldown: daysSinceLastChange < FOLLOW_UP_DAYS,
    cooldownDaysRemaining: Math.max(0, FOLLOW_UP_DAYS - daysSinceLastChange),
    lastAppliedAt,
    daysSinceLastChange,
  };
}

/** For filtering proposals, which go on without it. */
export const loadMetadataExperimentState = (
  ownerEmail: string,
  appId: string,
  country = 'us',
): Promise<MetadataExperimentState> =>
  optional(
    'the last change of the listing',
    NO_CHANGE,
    getMetadataExperimentState(ownerEmail, appId, country),
  );

export function filterMetadataCooldownActions(
  actions: readonly ExternalAction[],
  state: MetadataExperimentState,
): { kept: ExternalAction[]; skipped: SkippedAction[] } {
  const isTooEarly = ({ type }: ExternalAction) =>
    state.inCooldown && type === 'asc_metadata_update';
  const daysLeft = state.cooldownDaysRemaining ?? FOLLOW_UP_DAYS;
  return {
    kept: actions.filter((action) => !isTooEarly(action)),
    skipped: actions.filter(isTooEarly).map((action) => ({
      action,
      reason:
        'field' in action && action.field === state.lastField
          ? `Metadata experiment in progress (${state.lastField}, ${daysLeft}d until measurement window closes) — do not change the same field again yet.`
          : `Recent metadata change (${state.lastField ?? 'unknown field'}, ${state.daysSinceLastChange ?? '?'}d ago) — wait ${daysLeft}d for ASC data before another metadata write.`,
    })),
  };
}

/** What the agent may not propose for the moment; empty when there is nothing. */
export function formatMetadataExperimentState(state: MetadataExperimentState | null): string {
  if (!state?.inCooldown && !state?.pendingMeasurement) return '';
  const { lastField, daysSinceLastChange, cooldownDaysRemaining } = state;
  return [
    '## 🧪 Metadata experiment guardrails',
    ...(state.inCooldown
      ? [
          `- **Cooldown active** — last ${lastField ?? 'metadata'} change was ${daysSinceLastChange ?? '?'}d ago.`,
          `- Do **NOT** propose new \`asc_metadata_update\` actions until the 14-day measurement window closes (~${cooldownDaysRemaining ?? '?'}d left).`,
          '- Use `abTestNotes` with conclusion `too_early` if asked; cite pending measurement.',
        ]
      : []),
    ...(state.pendingMeasurement
      ? [
          '- Outcome measurement is **pending** for a prior metadata change — the daily job will close the loop when enough ASC data exists.',
        ]
      : []),
  ].join('\n');
}
