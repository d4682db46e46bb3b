import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { Eye, EyeOff } from 'lucide-react';
import { type DragEvent, useState } from 'react';
import type { ConnectionFormState } from '#bridge/connections.ts';
import { providerLabel } from '#common/providers.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { THIS_MACHINE } from '#renderer/data/machine.ts';
import { useUnsaved } from '#renderer/data/unsaved.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { ChooseFile, TextAreaField, TextField } from '#renderer/ui/field.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import {
  ErrorState,
  FeedbackBanner,
  type FeedbackTone,
  getErrorMessage,
  LoadingState,
} from '#renderer/ui/states.tsx';
import { type CredentialFieldName, type CredentialForm, keyIdOf } from './credential-forms.ts';
import { OpenPage } from './service-page.tsx';

type CredentialSettingsProps = {
  provider: string;
  form: CredentialForm;
  onSaved: () => Promise<void>;
  /** A key was saved with all that it needs. */
  onConnected: () => void;
};

export function CredentialSettings({
  provider,
  form,
  onSaved,
  onConnected,
}: CredentialSettingsProps) {
  const queryClient = useQueryClient();
  const { data, error, refetch, isFetching } = useQuery({
    queryKey: ['connection-form', provider],
    queryFn: () => desktop().getConnectionForm(provider),
    // Another window or section may have changed it since.
    gcTime: 0,
  });
  if (data) {
    const reload = async () => {
      await onSaved();
      // What pages have read with the key before, or without any, is out of date.
      void queryClient.invalidateQueries();
      await refetch();
    };
    return <CredentialFields form={form} saved={data} onSaved={reload} onConnected={onConnected} />;
  }
  if (!error) return <LoadingState size="sm" />;
  return <ErrorState dense error={error} onRetry={refetch} retrying={isFetching} />;
}

type CredentialFieldsProps = Omit<CredentialSettingsProps, 'provider'> & {
  saved: ConnectionFormState;
};

const NO_EDITS: Partial<Record<CredentialFieldName, string>> = {};

type Outcome = { tone: FeedbackTone; text: string };

function CredentialFields({ form, saved, onSaved, onConnected }: CredentialFieldsProps) {
  const [secret, setSecret] = useState('');
  const first = useUnsaved(`connection ${saved.provider}`, NO_EDITS);
  const later = useState(NO_EDITS);
  // The key that was typed with them doesn't wait: the saved one would be saved with ids of another.
  const [edits, setEdits] = saved.hasSecret ? later : first;
  const save = async (): Promise<Outcome> => {
    const metadata = Object.fromEntries(
      form.fields.map(({ name }) => [name, (edits[name] ?? saved[name]).trim()]),
    );
    const value = secret.trim();
    const refusal = form.refuse?.({ ...metadata, secret: value }, saved);
    if (refusal) throw new Error(refusal);
    if (!value && !saved.hasSecret) throw new Error(`${form.secret.label} is missing.`);
    const { provider, secretKind } = saved;
    await desktop().saveSecret({ provider, secretKind, value, metadata });
    setSecret('');
    await onSaved();
    first[1]({});
    later[1]({});
    const lacking = form.fields.filter(
      ({ name }) => form.needed?.includes(name) && !metadata[name],
    );
    if (lacking.length > 0) {
      const labels = lacking.map(({ label }) => label).join(' and ');
      return { tone: 'warning', text: `Saved. Syncs also need the ${labels}.` };
    }
    onConnected();
    const isChanged = value || form.fields.some(({ name }) => metadata[name] !== saved[name]);
    const text = isChanged ? (form.saved ?? `Saved on ${THIS_MACHINE}.`) : 'Nothing has changed.';
    return { tone: 'success', text };
  };
  const remove = async (): Promise<Outcome> => {
    await desktop().deleteSecret(saved.provider, saved.secretKind);
    await onSaved();
    return { tone: 'success', text: 'Key removed.' };
  };
  const change = useMutation({
    mutationFn: (kind: 'save' | 'remove') => (kind === 'save' ? save() : remove()),
  });
  const takeFile = async (file: File) => {
    setSecret(await file.text());
    const keyId = keyIdOf(file.name);
    if (keyId) setEdits((now) => ({ ...now, keyId }));
  };
  const running = change.isPending ? change.variables : null;
  const outcome: Outcome | null | undefined = change.error
    ? { tone: 'error', text: getErrorMessage(change.error) ?? 'Save failed' }
    : change.data;
  return (
    <form
      noValidate
      className="grid gap-4"
      onSubmit={(event) => {
        event.preventDefault();
        if (!running) change.mutate('save');
      }}
    >
      <p className="text-muted">
        {form.advice} <OpenPage page={form.page} />
      </p>
      {form.fields.length > 0 && (
        <div className="grid items-start gap-x-4 gap-y-4 sm:grid-cols-2">
          {form.fields.map(({ name, label, hint, placeholder, page }) => (
            <TextField
              key={name}
              label={label}
              hint={hint}
              action={page && <OpenPage page={page} />}
              value={edits[name] ?? saved[name]}
              readOnly={running !== null}
              onChange={(text) => setEdits((now) => ({ ...now, [name]: text }))}
              placeholder={placeholder}
              autoComplete="off"
              spellCheck={false}
              // So that the longest of these ids is seen whole.
              className="text-label tracking-tight"
            />
          ))}
        </div>
      )}
      <SecretField
        look={form.secret}
        savedPreview={saved.hasSecret ? saved.keyPreview : null}
        value={secret}
        onChange={setSecret}
        onFile={takeFile}
        readOnly={running !== null}
      />
      <div className="flex gap-2">
        <Button
          isBusy={running === 'save'}
          type="submit"
          variant={secret.trim() || Object.keys(edits).length > 0 ? 'default' : 'soft'}
          aria-disabled={running !== null}
        >
          Save
        </Button>
        {saved.hasSecret && (
          <ConfirmDialog
            title={`Remove the key of ${providerLabel(saved.provider)}?`}
            description="Its syncs stop until you save one again. Figures that are here already stay."
            confirmLabel="Remove key"
            run={() => change.mutateAsync('remove')}
            trigger={
              <Button variant="ghost" disabled={running !== null}>
                Remove key
              </Button>
            }
          />
        )}
      </div>
      {outcome && <FeedbackBanner tone={outcome.tone}>{outcome.text}</FeedbackBanner>}
    </form>
  );
}

type SecretFieldProps = {
  look: CredentialForm['secret'];
  savedPreview: string | null;
  value: string;
  onChange: (value: string) => void;
  onFile: (file: File) => void;
  readOnly: boolean;
};

function SecretField({ look, savedPreview, value, onChange, onFile, readOnly }: SecretFieldProps) {
  const [isShown, setIsShown] = useState(false);
  const drop = (event: DragEvent) => {
    const [file] = event.dataTransfer.files;
    if (!file || readOnly) return;
    event.preventDefault();
    onFile(file);
  };
  // What is typed next starts hidden again.
  if (isShown && !value) setIsShown(false);
  return (
    <TextAreaField
      label={look.label}
      hint={look.hint}
      action={
        value ? (
          <Button variant="ghost" size="xs" onClick={() => setIsShown(!isShown)}>
            {isShown ? <EyeOff aria-hidden /> : <Eye aria-hidden />}
            {isShown ? 'Hide' : 'Show'}
          </Button>
        ) : (
          look.files && <ChooseFile accept={look.files} onChoose={onFile} />
        )
      }
      onDrop={look.files ? drop : undefined}
      rows={4}
      value={value}
      readOnly={readOnly}
      onChange={onChange}
      placeholder={
        savedPreview ? `Saved: ${savedPreview}. Leave empty to keep it.` : look.placeholder
      }
      autoComplete="off"
      spellCheck={false}
      className={`resize-none font-mono text-label ${isShown ? '' : '[-webkit-text-security:disc]'}`}
    />
  );
}
