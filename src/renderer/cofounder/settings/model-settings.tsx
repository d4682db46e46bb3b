/** Which provider and models the co-founder thinks with, and the owner's own key for them. */

import { CircleHelp } from 'lucide-react';
import { type ReactNode, useId, useState } from 'react';
import type { LlmCatalogReply } from '#common/api/preferences.ts';
import { isLlmProviderId, LLM_KEY_PAGES } from '#common/llm-providers.ts';
import {
  Button,
  Checkbox,
  Input,
  Label,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { Tooltip, TooltipContent, TooltipTrigger } from '#renderer/ui/overlays/tooltip.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { SettingsFieldStack, SettingsGroup, SettingsRow } from '#renderer/ui/settings-page.tsx';
import { Skeleton } from '#renderer/ui/states.tsx';
import { useLlmCatalog, usePreferences, useUpdateLlmSettings } from '../data/preferences.ts';
import { currentLlmSettings, type LlmSettings, llmProviderLabel } from '../preferences-draft.ts';
import { SavedMark, useSavedMark } from './saved-mark.tsx';

/** Saves by itself, apart from the other settings. */
export const LlmSettingsSection = () => (
  <SettingsGroup
    title="Model settings"
    description="The provider and the models that your co-founder thinks with."
    plain
  >
    <ModelSettings />
  </SettingsGroup>
);

type ModelSettingsProps = {
  /** Asks for provider and key alone: the models are then its usual ones. */
  isFirstKey?: boolean;
  onSaved?: () => void;
};

export function ModelSettings(form: ModelSettingsProps) {
  const preferences = usePreferences();
  const catalog = useLlmCatalog();
  const failure = "Couldn't load the model settings";
  return (
    <QueryView query={preferences} loading={<Skeleton className="h-48" />} failure={failure}>
      {(stored) => (
        <QueryView query={catalog} loading={<Skeleton className="h-48" />} failure={failure}>
          {(offered) => (
            <LlmSettingsForm
              stored={currentLlmSettings(stored, offered)}
              catalog={offered}
              {...form}
            />
          )}
        </QueryView>
      )}
    </QueryView>
  );
}

type Draft = Pick<LlmSettings, 'llmProvider' | 'researchModel' | 'synthesisModel'> & {
  /** As the owner types it: a stored key never comes here. */
  apiKey: string;
  clearApiKey: boolean;
};

const NO_KEY_CHANGE = { apiKey: '', clearApiKey: false };

type LlmSettingsFormProps = ModelSettingsProps & { stored: LlmSettings; catalog: LlmCatalogReply };

function LlmSettingsForm({ stored, catalog, isFirstKey, onSaved }: LlmSettingsFormProps) {
  const { llmProvider, researchModel, synthesisModel } = stored;
  const [draft, setDraft] = useState<Draft>({
    llmProvider,
    researchModel,
    synthesisModel,
    ...NO_KEY_CHANGE,
  });
  const change = (part: Partial<Draft>) => setDraft((now) => ({ ...now, ...part }));
  const isDirty =
    draft.llmProvider !== llmProvider ||
    draft.researchModel !== researchModel ||
    draft.synthesisModel !== synthesisModel ||
    draft.apiKey.trim() !== '' ||
    draft.clearApiKey;
  const update = useUpdateLlmSettings();
  const [isSaved, showSaved] = useSavedMark();

  async function save() {
    const { apiKey, clearApiKey, ...choice } = draft;
    const key = apiKey.trim();
    await update.mutateAsync({
      ...choice,
      ...(clearApiKey ? { clearApiKey } : key && { apiKey: key }),
    });
    change(NO_KEY_CHANGE);
    showSaved();
    onSaved?.();
  }

  const models = catalog.catalog[draft.llmProvider] ?? [];
  // A key is stored for the provider that it was saved with.
  const hasKey = stored.hasLlmApiKey && draft.llmProvider === llmProvider;
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        // The form shows why a save failed.
        save().catch(() => undefined);
      }}
      className="ui-settings-rows"
    >
      <ProviderRow
        catalog={catalog}
        value={draft.llmProvider}
        hasKey={hasKey}
        onChange={(id) => {
          const defaults = catalog.defaults[id];
          change({
            llmProvider: id,
            researchModel: defaults?.research ?? '',
            synthesisModel: defaults?.synthesis ?? '',
          });
        }}
      />
      {!isFirstKey && (
        <div className="grid gap-4 sm:grid-cols-2">
          <ModelSelect
            label="Research model"
            hint="Reads your data and answers in the chat."
            value={draft.researchModel}
            models={models}
            onChange={(id) => change({ researchModel: id })}
          />
          <ModelSelect
            label="Synthesis model"
            hint="For long texts, where quality counts more than speed."
            value={draft.synthesisModel}
            models={models}
            onChange={(id) => change({ synthesisModel: id })}
          />
        </div>
      )}
      <KeyField
        provider={llmProviderLabel(catalog, draft.llmProvider)}
        keyPage={isLlmProviderId(draft.llmProvider) ? LLM_KEY_PAGES[draft.llmProvider] : null}
        hasKey={hasKey}
        isIncluded={catalog.platformAvailable[draft.llmProvider] ?? false}
        draft={draft}
        onChange={change}
      />
      <div className="flex items-center gap-3">
        <Button type="submit" disabled={!isDirty} isBusy={update.isPending}>
          Save
        </Button>
        {isSaved && <SavedMark />}
        <Failure error={update.error} otherwise="Save failed" className="flex-1" />
      </div>
    </form>
  );
}

type ProviderRowProps = {
  catalog: LlmCatalogReply;
  value: string;
  hasKey: boolean;
  onChange: (providerId: string) => void;
};

function ProviderRow({ catalog, value, hasKey, onChange }: ProviderRowProps) {
  const label = llmProviderLabel(catalog, value);
  const payer = hasKey
    ? 'Runs on your own key.'
    : catalog.platformAvailable[value]
      ? 'Included: it runs without a key of yours.'
      : `Needs your own ${label} key.${catalog.answering ? ` Until then ${llmProviderLabel(catalog, catalog.answering.provider)} answers.` : ''}`;
  return (
    <SettingsRow label="Provider" hint={payer}>
      <Select value={value} onValueChange={(id) => id && onChange(id)}>
        <SelectTrigger aria-label="Provider" className="w-52">
          <SelectValue>{label}</SelectValue>
        </SelectTrigger>
        <SelectContent align="end">
          {catalog.providers.map((id) => (
            <SelectItem key={id} value={id}>
              {llmProviderLabel(catalog, id)}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </SettingsRow>
  );
}

type ModelSelectProps = {
  label: string;
  hint: string;
  value: string;
  models: readonly { id: string; label: string }[];
  onChange: (modelId: string) => void;
};

export function ModelSelect({ label, hint, value, models, onChange }: ModelSelectProps) {
  return (
    <SettingsFieldStack label={label} hint={hint}>
      <Select value={value} onValueChange={(id) => id && onChange(id)}>
        <SelectTrigger aria-label={label} className="w-full">
          {/* A model that the catalog has dropped goes by its id. */}
          <SelectValue>{models.find(({ id }) => id === value)?.label ?? value}</SelectValue>
        </SelectTrigger>
        <SelectContent>
          {models.map((model) => (
            <SelectItem key={model.id} value={model.id}>
              {model.label}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </SettingsFieldStack>
  );
}

type KeyFieldProps = {
  provider: string;
  /** Where its website hands out keys. */
  keyPage: string | null;
  hasKey: boolean;
  /** The provider also works without one. */
  isIncluded: boolean;
  draft: Draft;
  onChange: (part: Partial<Draft>) => void;
};

function KeyField({ provider, keyPage, hasKey, isIncluded, draft, onChange }: KeyFieldProps) {
  const id = useId();
  return (
    <SettingsFieldStack
      label={
        <LabelWithHint
          label={`${provider} API key`}
          hint="Kept encrypted, and sent to this provider only. A change of the provider removes it."
        />
      }
    >
      <Input
        type="password"
        autoComplete="off"
        aria-label={`${provider} API key`}
        placeholder={hasKey ? '•••••••• (saved)' : isIncluded ? 'Optional' : undefined}
        disabled={draft.clearApiKey}
        value={draft.apiKey}
        onChange={(event) => onChange({ apiKey: event.target.value })}
      />
      {keyPage && !hasKey && (
        <Button asChild variant="link" size="xs" className="self-start justify-self-start px-0">
          <a href={keyPage} target="_blank" rel="noreferrer">
            Get a key from {provider}
          </a>
        </Button>
      )}
      {hasKey && (
        <Label htmlFor={id}>
          <Checkbox
            id={id}
            checked={draft.clearApiKey}
            onCheckedChange={(clearApiKey) => onChange({ clearApiKey })}
          />
          Remove the saved key
        </Label>
      )}
    </SettingsFieldStack>
  );
}

export function LabelWithHint({ label, hint }: { label: string; hint: ReactNode }) {
  return (
    <span className="inline-flex items-center gap-1">
      {label}
      <Tooltip>
        <TooltipTrigger asChild>
          <Button variant="ghost" size="icon-xs" aria-label={`${label} help`}>
            <CircleHelp aria-hidden />
          </Button>
        </TooltipTrigger>
        <TooltipContent className="max-w-64">{hint}</TooltipContent>
      </Tooltip>
    </span>
  );
}
