import { Check } from 'lucide-react';
import { useState } from 'react';
import type { ConnectField, Integration } from '#common/integrations.ts';
import { providerLabel } from '#common/providers.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { TextField } from '#renderer/ui/field.tsx';
import { useSaveIntegration } from './client.ts';

type ConnectFormProps = {
  integration: Integration;
  /** The settings of the connection that this one replaces. */
  config?: Readonly<Record<string, unknown>>;
  onConnected?: () => void;
  onCancel?: () => void;
};

export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

export function ConnectForm({ integration, config = {}, onConnected, onCancel }: ConnectFormProps) {
  const { id, intro, connectFields, isPaired } = integration;
  const [draft, setDraft] = useState(() =>
    Object.fromEntries(connectFields.map(({ key }) => [key, textOf(config[key])])),
  );
  const { mutate, isPending, error } = useSaveIntegration();
  const entered = (kind: ConnectField['kind']) =>
    Object.fromEntries(
      connectFields
        .filter((field) => field.kind === kind && draft[field.key]?.trim())
        .map(({ key }) => [key, draft[key]?.trim() ?? '']),
    );
  const isComplete = connectFields.every(
    ({ key, isRequired }) => !isRequired || draft[key]?.trim(),
  );
  return (
    <form
      className="grid gap-4"
      onSubmit={(event) => {
        event.preventDefault();
        const change = {
          provider: id,
          credentials: entered('credential'),
          integrationConfig: entered('config'),
          // With the chat, for which there is a link.
          ...(!isPaired && { enabled: true }),
        };
        mutate(change, { onSuccess: onConnected });
      }}
    >
      <p className="text-muted">{intro}</p>
      {connectFields.map(({ key, label, placeholder, help, isSecret }) => (
        <TextField
          key={key}
          label={label}
          hint={help}
          type={isSecret ? 'password' : 'text'}
          autoComplete={isSecret ? 'new-password' : 'off'}
          spellCheck={false}
          placeholder={placeholder}
          value={draft[key]}
          readOnly={isPending}
          onChange={(text) => setDraft((now) => ({ ...now, [key]: text }))}
          className="font-mono text-label"
        />
      ))}
      <Failure error={error} otherwise="Couldn't save integration" />
      <div className="flex gap-2">
        <Button type="submit" disabled={!isComplete} isBusy={isPending}>
          <Check aria-hidden />
          {id === 'webhook' ? 'Save webhook' : `Connect ${providerLabel(id)}`}
        </Button>
        {onCancel && (
          <Button variant="ghost" disabled={isPending} onClick={onCancel}>
            Cancel
          </Button>
        )}
      </div>
    </form>
  );
}
