/** One ad network: whether it gets conversions, which, and under whose account. */

import { type FormEvent, useState } from 'react';
import type { SignalPlatform } from '#common/analytics.ts';
import { Button, Checkbox, Switch } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { TextField } from '#renderer/ui/field.tsx';
import { Badge, FeedbackBanner } from '#renderer/ui/states.tsx';
import { useSendSignalTest, useUpdateSignalsConfig } from '../data/changes.ts';
import { Section } from '../view-kit.tsx';
import {
  connectionBadge,
  fieldsOf,
  GOOGLE,
  kindLabel,
  platformLabel,
  testText,
} from './signal-texts.ts';

type PlatformPanelProps = {
  appId: string;
  config: SignalPlatform;
  /** All that can be sent. */
  kinds: readonly string[];
  canManage: boolean;
};

export function PlatformPanel({ appId, config, kinds, canManage }: PlatformPanelProps) {
  const { platform, enabled, liveVerified } = config;
  const update = useUpdateSignalsConfig();
  const label = platformLabel(platform);
  const connection = connectionBadge(config);
  return (
    <Section
      title={
        <span className="flex items-center gap-2">
          {label}
          {!liveVerified && (
            <Badge size="sm" variant="warning">
              Not live-verified
            </Badge>
          )}
        </span>
      }
      description={
        <Badge size="sm" variant={connection.tone} className="mt-1">
          {connection.text}
        </Badge>
      }
      actions={
        <Switch
          aria-label={`Send conversions to ${label}`}
          checked={enabled}
          disabled={!canManage || update.isPending}
          onCheckedChange={(next) => update.mutate({ appId, platform, enabled: next })}
        />
      }
      bodyClassName="p-4 pt-2"
    >
      <PlatformForm {...{ appId, config, kinds, canManage, update }} />
    </Section>
  );
}

type PlatformFormProps = PlatformPanelProps & {
  /** The switch's too: one change at a time. */
  update: ReturnType<typeof useUpdateSignalsConfig>;
};

function PlatformForm({ appId, config, kinds, canManage, update }: PlatformFormProps) {
  const { platform } = config;
  const fields = fieldsOf(platform);
  const [settings, setSettings] = useState(() =>
    Object.fromEntries(fields.map(({ key }) => [key, config.settings[key] ?? ''])),
  );
  const [chosen, setChosen] = useState(config.eventKinds);
  const [minimum, setMinimum] = useState(config.minValueUsd ? String(config.minValueUsd) : '');
  const [token, setToken] = useState('');
  const test = useSendSignalTest();
  const outcome = test.data && testText(platform, test.data);

  const save = (event: FormEvent) => {
    event.preventDefault();
    if (!canManage || update.isPending) return;
    const googleRefreshToken = token.trim();
    update.mutate(
      {
        appId,
        platform,
        settings,
        eventKinds: chosen,
        minValueUsd: Number(minimum) || 0,
        ...(googleRefreshToken && { googleRefreshToken }),
      },
      { onSuccess: () => setToken('') },
    );
  };
  return (
    <form onSubmit={save} className="grid gap-3">
      {fields.map(({ key, label, placeholder, hint }) => (
        <TextField
          key={key}
          label={label}
          hint={hint}
          placeholder={placeholder}
          value={settings[key]}
          disabled={!canManage}
          onChange={(text) => setSettings({ ...settings, [key]: text })}
        />
      ))}
      {platform === GOOGLE && (
        <TextField
          label="OAuth refresh token"
          hint="Needs the adwords scope. Stored encrypted, never shown again."
          type="password"
          autoComplete="off"
          placeholder={config.refreshTokenSet ? 'Stored — paste a new one to replace' : '1//0…'}
          value={token}
          disabled={!canManage}
          onChange={setToken}
        />
      )}
      <fieldset className="grid gap-1.5">
        <legend className="ui-label mb-1.5">Events to send</legend>
        {kinds.map((kind) => (
          // biome-ignore lint/a11y/noLabelWithoutControl: the checkbox is its control
          <label key={kind} className="flex items-center gap-2">
            <Checkbox
              checked={chosen.includes(kind)}
              disabled={!canManage}
              onCheckedChange={(isChosen) =>
                setChosen(isChosen ? [...chosen, kind] : chosen.filter((other) => other !== kind))
              }
            />
            {kindLabel(kind)}
          </label>
        ))}
      </fieldset>
      <TextField
        label="Minimum value (USD)"
        hint="Trials are always sent."
        type="number"
        min={0}
        step={0.01}
        placeholder="0"
        value={minimum}
        disabled={!canManage}
        onChange={setMinimum}
      />
      <Failure error={update.error} />
      <Failure error={test.error} />
      {outcome && (
        <FeedbackBanner tone={outcome.ok ? 'success' : 'error'}>{outcome.text}</FeedbackBanner>
      )}
      {canManage && (
        <div className="flex gap-2">
          <Button type="submit" size="sm" variant="soft" disabled={update.isPending}>
            {update.isPending ? 'Saving…' : 'Save'}
          </Button>
          <Button
            size="sm"
            variant="outline"
            disabled={test.isPending}
            onClick={() => test.mutate({ appId, platform })}
          >
            {test.isPending ? 'Sending…' : 'Send test event'}
          </Button>
        </div>
      )}
    </form>
  );
}
