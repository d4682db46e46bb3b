/** Chooses between the hosted service and the owner's own server, for all apps. */

import { type FormEvent, useState } from 'react';
import type { AnalyticsSourceConfig } from '#bridge/application.ts';
import { hostedService } from '#renderer/data/bridge.ts';
import { Button, SegmentedControl } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { TextField } from '#renderer/ui/field.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { useClearAnalyticsSource, useUpdateAnalyticsSource } from '../data/source.ts';
import { Section } from '../view-kit.tsx';

const MODES = [
  { value: 'cloud', label: 'Orvanta' },
  { value: 'self-host', label: 'My server' },
] as const;

export function SourcePanel({ source }: { source: AnalyticsSourceConfig }) {
  // Without a hosted service there is nothing to choose.
  const { isLocal } = hostedService();
  const [mode, setMode] = useState(isLocal ? 'self-host' : source.mode);
  const [address, setAddress] = useState(source.baseUrl ?? '');
  const [token, setToken] = useState('');
  const update = useUpdateAnalyticsSource();
  const forget = useClearAnalyticsSource();
  const isOwn = mode === 'self-host';
  const [baseUrl, adminToken] = [address.trim(), token.trim()];
  const isChanged =
    mode !== source.mode || (isOwn && (baseUrl !== (source.baseUrl ?? '') || adminToken !== ''));
  const isBusy = update.isPending || forget.isPending;
  const canSave = !isBusy && isChanged && (!isOwn || baseUrl !== '');

  const save = (event: FormEvent) => {
    event.preventDefault();
    if (!canSave) return;
    update.mutate(
      isOwn ? { mode, baseUrl, ...(adminToken && { adminToken }) } : { mode: 'cloud' },
      { onSuccess: () => setToken('') },
    );
  };
  const clear = async () => {
    await forget.mutateAsync();
    if (!isLocal) setMode('cloud');
    setAddress('');
  };
  return (
    <Section
      title="Data source"
      description={
        isLocal
          ? 'Your own analytics server. Its data never passes through Orvanta.'
          : "Orvanta's hosted service, or your own server. Your server's data never passes through Orvanta."
      }
      className="h-auto!"
      bodyClassName="px-4 pb-4"
    >
      <form onSubmit={save} className="grid justify-items-start gap-3 *:[div]:w-full">
        {!isLocal && (
          <SegmentedControl
            aria-label="Data source"
            value={mode}
            onValueChange={setMode}
            options={MODES}
            className="w-fit!"
          />
        )}
        {isOwn && (
          <>
            <TextField
              label="Server URL"
              inputMode="url"
              placeholder="https://analytics.example.com"
              value={address}
              onChange={setAddress}
            />
            <TextField
              label="Admin token"
              type="password"
              autoComplete="off"
              placeholder={source.hasToken ? 'Saved in the keychain' : 'ADMIN_TOKEN'}
              value={token}
              onChange={setToken}
            />
          </>
        )}
        <Failure error={update.error} />
        <div className="flex gap-2">
          <Button type="submit" size="sm" disabled={!canSave}>
            {update.isPending ? 'Checking…' : isOwn ? 'Connect' : 'Use Orvanta'}
          </Button>
          {source.baseUrl && (
            <ConfirmDialog
              title="Forget this server?"
              description="Its admin token is deleted from this machine. What the server has counted stays there."
              confirmLabel="Forget"
              run={clear}
              trigger={
                <Button size="sm" variant="ghost" disabled={isBusy}>
                  Forget server
                </Button>
              }
            />
          )}
        </div>
      </form>
    </Section>
  );
}
