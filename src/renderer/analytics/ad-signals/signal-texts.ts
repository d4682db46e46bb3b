/** How the ad networks, their settings and what became of each event are told. */

import type { SignalDelivery, SignalOutcome, SignalPlatform } from '#common/analytics.ts';
import { capitalized } from '#common/capitalized.ts';
import { formatTime } from '#renderer/ui/formatters.ts';
import type { BadgeVariant } from '#renderer/ui/states.tsx';

export const GOOGLE = 'google';

const PLATFORM_LABELS: Readonly<Record<string, string>> = {
  tiktok: 'TikTok',
  meta: 'Meta',
  google: 'Google Ads',
};

export const platformLabel = (platform: string): string => PLATFORM_LABELS[platform] ?? platform;

type SettingField = { key: string; label: string; placeholder: string; hint?: string };

const TEST_CODE = {
  key: 'testEventCode',
  label: 'Test event code',
  hint: 'Optional. Test events show up under it.',
};

const FIELDS: Readonly<Record<string, readonly SettingField[]>> = {
  tiktok: [
    {
      key: 'appId',
      label: 'TikTok App ID',
      placeholder: '7123456789012345678',
      hint: 'In TikTok Events Manager, under your app.',
    },
    { ...TEST_CODE, placeholder: 'TEST12345' },
  ],
  meta: [
    {
      key: 'datasetId',
      label: 'Dataset ID',
      placeholder: '123456789012345',
      hint: 'In Meta Events Manager, under Data sources.',
    },
    { ...TEST_CODE, placeholder: 'TEST12345' },
  ],
  google: [
    { key: 'customerId', label: 'Customer ID', placeholder: '123-456-7890' },
    {
      key: 'conversionActionId',
      label: 'Conversion action ID',
      placeholder: '987654321',
      hint: 'Of an action that is imported from clicks.',
    },
  ],
};

export const fieldsOf = (platform: string): readonly SettingField[] => FIELDS[platform] ?? [];

const KIND_LABELS: Readonly<Record<string, string>> = {
  trial_started: 'Trial started',
  trial_converted: 'Trial converted',
  initial_purchase: 'First purchase',
  renewal: 'Renewal',
  one_time_purchase: 'One-time purchase',
};

export const kindLabel = (kind: string): string => KIND_LABELS[kind] ?? kind;

const REASONS: Readonly<Record<string, string>> = {
  no_click_id: 'The install came without a click id',
  below_minimum: 'Worth less than the minimum',
  kind_not_selected: 'This event is not chosen',
  platform_disabled: 'The platform is switched off',
  not_connected: 'The ad account is not connected',
  missing_settings: 'Settings are missing',
  click_too_old: 'The click is too old for the platform',
};

const reasonText = (reason: string) => REASONS[reason] ?? reason;

export function connectionBadge({ platform, connection }: SignalPlatform): {
  tone: BadgeVariant;
  text: string;
} {
  const { state, accountName } = connection;
  const absent =
    platform === GOOGLE
      ? 'Add a refresh token below'
      : `Connect ${platformLabel(platform)} in Integrations`;
  switch (state) {
    case 'connected':
      return { tone: 'success', text: accountName ? `Connected · ${accountName}` : 'Connected' };
    case 'token_expired':
      return { tone: 'warning', text: 'Token expired — reconnect in Integrations' };
    case 'unsupported':
      return { tone: 'warning', text: "This connection can't send conversions" };
    case 'not_configured':
      return { tone: 'muted', text: 'Not available on this server yet' };
    default:
      return { tone: 'muted', text: absent };
  }
}

export function testText(
  platform: string,
  { status, lastError, reason }: SignalOutcome,
): { ok: boolean; text: string } {
  if (status !== 'sent') {
    const why = lastError || (reason ? reasonText(reason) : 'unknown error');
    return { ok: false, text: `Test ${status}: ${why}` };
  }
  const text =
    platform === GOOGLE
      ? 'Google accepted the test upload (validated only, nothing recorded).'
      : `Test event sent. Check Test events in ${platformLabel(platform)}'s Events Manager.`;
  return { ok: true, text };
}

/** Empty where there is nothing to tell. */
export function deliveryDetail(delivery: SignalDelivery): string {
  const { status, reason, attempts, nextAttemptAt, lastError } = delivery;
  if (status === 'skipped') return reason ? reasonText(reason) : 'Skipped';
  if (status === 'pending' && nextAttemptAt && attempts > 0) {
    return `${lastError ?? 'Failed'} · retry ${formatTime(nextAttemptAt)}`;
  }
  return lastError ?? '';
}

const STATUS_TONES = {
  sent: 'success',
  failed: 'destructive',
  pending: 'info',
  skipped: 'muted',
} as const;

export const statusOf = (status: string) => ({
  text: capitalized(status),
  tone: Object.hasOwn(STATUS_TONES, status)
    ? STATUS_TONES[status as keyof typeof STATUS_TONES]
    : ('muted' as const),
});
