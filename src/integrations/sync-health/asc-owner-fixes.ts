/** What an owner can do about missing App Store data, and why the rest is missing. */

import { trimmedText } from '#common/loose-values.ts';
import { cutText } from '#common/short-text.ts';
import { HOUR_MS } from '#common/times.ts';
import {
  ASC_CAPABILITY_FIX,
  isAscRoleGap,
  isAscVendorNumberError,
} from '../app-store-connect/client/sync-errors.ts';

type AscOwnerFix =
  | 'vendor_number_missing'
  | 'vendor_number_invalid'
  | 'agreement'
  | 'role_gap'
  | 'key_rejected'
  | 'clock';

type AscStreamState = {
  status: string | null;
  error: string | null;
  lastAttemptAt: string | null;
};

/** What the owner's key was found able to read. */
export type AscKeyCheck = {
  results: Readonly<Record<string, { ok: boolean; error?: string | null } | undefined>>;
};

type Streams = Readonly<Record<string, AscStreamState | null | undefined>>;

const STREAM_LABEL: Readonly<Record<string, string>> = {
  sales: 'sales',
  subscriptions: 'subscriptions',
  analytics: 'App Analytics',
  reviews: 'reviews',
  catalog: 'in-app purchases',
};

const labelOf = (key: string) => STREAM_LABEL[key] ?? key;

/** In the order in which they are told. */
const OWNER_FIXES: Readonly<Record<AscOwnerFix, { short: string; fix: string }>> = {
  vendor_number_missing: {
    short: 'vendor number missing',
    fix: 'copy the numeric Vendor # from Payments and Financial Reports in App Store Connect, and save it with the key in Orvanta.',
  },
  vendor_number_invalid: {
    short: 'vendor number rejected',
    fix: 'the saved Vendor # belongs to another Apple team than the key: save the number and a key of the same team in Orvanta.',
  },
  agreement: {
    short: 'agreement missing',
    fix: 'the account holder has to accept the pending agreement under Business in App Store Connect.',
  },
  role_gap: { short: 'API key role too weak', fix: `${ASC_CAPABILITY_FIX.catalog}.` },
  key_rejected: {
    short: 'API key rejected',
    fix: 'look under Users and Access → Integrations in App Store Connect whether the key is still active, and save a new one in Orvanta if it was revoked.',
  },
  clock: {
    short: 'computer clock wrong',
    fix: 'set the time of the computer that Orvanta runs on: Apple refuses keys that are used at a wrong time.',
  },
};

const VENDOR_MISSING = /vendor ?number (?:is )?(?:required|missing|not configured)/i;
const AGREEMENT = /agreement/i;
const KEY_REJECTED =
  /did not accept (?:the|your App Store Connect API) key|authentication credentials are missing or invalid/i;
const CLOCK = /clock of this computer/i;

export function classifyAscOwnerFix(error: string | null | undefined): AscOwnerFix | null {
  const text = trimmedText(error);
  if (!text) return null;
  if (VENDOR_MISSING.test(text)) return 'vendor_number_missing';
  if (isAscVendorNumberError(text)) return 'vendor_number_invalid';
  if (AGREEMENT.test(text)) return 'agreement';
  if (KEY_REJECTED.test(text)) return 'key_rejected';
  if (CLOCK.test(text)) return 'clock';
  return /^unauthorized$/i.test(text) || isAscRoleGap(text) ? 'role_gap' : null;
}

/** A refusal for the key's role counts once the key check has met it too. */
function streamOwnerFix(key: string, state: AscStreamState, check?: AscKeyCheck | null) {
  const fix = state.status === 'error' ? classifyAscOwnerFix(state.error) : null;
  return fix === 'role_gap' && check?.results[key]?.ok !== false ? null : fix;
}

/** One line for each thing to do, with all that it blocks. */
export function describeAscOwnerFixes({
  streams,
  capabilities,
}: {
  streams: Streams;
  capabilities?: AscKeyCheck | null;
}): string[] {
  const blocked = new Map<AscOwnerFix, Set<string>>();
  const note = (fix: AscOwnerFix | null, key: string) => {
    if (fix) blocked.set(fix, (blocked.get(fix) ?? new Set()).add(labelOf(key)));
  };
  for (const [key, state] of Object.entries(streams)) {
    if (state) note(streamOwnerFix(key, state, capabilities), key);
  }
  for (const [key, result] of Object.entries(capabilities?.results ?? {})) {
    if (result && !result.ok) note(classifyAscOwnerFix(result.error), key);
  }
  return Object.entries(OWNER_FIXES).flatMap(([fix, { short, fix: sentence }]) => {
    const labels = blocked.get(fix as AscOwnerFix);
    return labels ? `Owner fix — ${short} (blocks ${[...labels].join(', ')}): ${sentence}` : [];
  });
}

/** Nothing runs for so long: such a run was cut off. */
export const ASC_STALE_SYNCING_HOURS = 6;

export function isStaleSyncing(
  status: string | null,
  lastAttemptAt: string | null,
  now = Date.now(),
  maxHours = ASC_STALE_SYNCING_HOURS,
): boolean {
  const began = Date.parse(lastAttemptAt ?? '');
  return status === 'syncing' && !(now - began <= maxHours * HOUR_MS);
}

/** Why a brief lacks this data; null when nothing is known to be wrong. */
export function ascStreamGapReason(
  key: string,
  state: AscStreamState | null | undefined,
  check?: AscKeyCheck | null,
  now = Date.now(),
): string | null {
  if (!state) return null;
  const sync = `Orvanta's ${labelOf(key)} sync`;
  if (isStaleSyncing(state.status, state.lastAttemptAt, now)) {
    return `${sync} did not finish — Orvanta-side, retried automatically; not an owner task`;
  }
  if (state.status === 'syncing') return `${sync} is running; data appears when it finishes`;
  if (state.status !== 'error') return null;
  const fix = streamOwnerFix(key, state, check);
  if (fix) {
    return `${OWNER_FIXES[fix].short} — the owner fix is listed once under Connection health`;
  }
  const error = state.error ?? '';
  if (isAscRoleGap(error)) {
    return check?.results[key]?.ok
      ? `${sync} got a permission error although the key check can read this data — Orvanta-side bug, not an owner task`
      : `${sync} got a permission error that the key check has not confirmed yet — Orvanta-side, not an owner task`;
  }
  const detail = cutText(error.replace(/\s+/g, ' ').trim(), 120);
  return `${sync} failed${detail && ` (${detail})`} — Orvanta-side, retried automatically; not an owner task`;
}
