/** The settings that the owner edits, until they are saved together. */

import { useState } from 'react';
import type { ApiPreferences } from '#common/cofounder-preferences.ts';
import { useLoadError } from '#renderer/ui/query-view.tsx';
import { getErrorMessage } from '#renderer/ui/states.tsx';
import { usePreferences, useUpdatePreferences } from '../../data/preferences.ts';
import {
  defaultPreferencesPatch,
  type PreferencesPatch,
  preferencesApiToPatch,
} from '../../preferences-draft.ts';
import { useSavedMark } from '../saved-mark.tsx';

export type PatchPreferences = <Field extends keyof PreferencesPatch>(
  field: Field,
  value: PreferencesPatch[Field],
) => void;

const storedDraft = (stored: ApiPreferences | null) =>
  stored ? preferencesApiToPatch(stored) : defaultPreferencesPatch();

type Edits = Partial<PreferencesPatch>;

export function usePreferencesDraft() {
  const preferences = usePreferences();
  const { data: stored, isPending, isFetching, refetch } = preferences;
  // The chat, Telegram and other screens change settings too, so only the owner's own edits are kept here.
  const [edits, setEdits] = useState<Edits>({});
  // Loading anew means another co-founder with settings of its own; a mere refresh keeps the edits.
  if (isPending && Object.keys(edits).length > 0) setEdits({});
  const draft = stored === undefined ? null : { ...storedDraft(stored), ...edits };

  const update = useUpdatePreferences();
  const [isSaved, showSaved] = useSavedMark();
  const patch: PatchPreferences = (field, value) => setEdits((now) => ({ ...now, [field]: value }));

  return {
    draft,
    patch,
    loadError: useLoadError(preferences),
    isLoading: isFetching,
    reload: () => void refetch(),
    isDirty: draft !== null && (!stored || !isSame(draft, preferencesApiToPatch(stored))),
    isSaving: update.isPending,
    isSaved,
    saveError: update.error && (getErrorMessage(update.error) ?? 'Save failed'),
    save() {
      if (!draft) return;
      update.mutate(stored ? edits : draft, {
        onSuccess() {
          setEdits((now) => withoutSaved(now, edits));
          showSaved();
        },
      });
    },
  };
}

/** What was edited while the rest was being saved stays. */
const withoutSaved = (now: Edits, saved: Edits): Edits =>
  Object.fromEntries(
    Object.entries(now).filter(([field, value]) => value !== saved[field as keyof Edits]),
  );

const sorted = (texts: readonly string[] | undefined) => [...(texts ?? [])].sort();

/** Drafts that differ only in what means nothing, such as the order of a list, are the same. */
export function isSame(one: PreferencesPatch, other: PreferencesPatch): boolean {
  return toComparable(one) === toComparable(other);
}

function toComparable(draft: PreferencesPatch): string {
  const agents = (draft.specialistAgents ?? []).map((install) => ({
    id: install.id,
    enabled: install.enabled !== false,
    profileImageUrl: install.profileImageUrl ?? null,
    appIds: sorted(install.appIds),
    maxAutopilotLevel: install.maxAutopilotLevel,
    config: install.config ?? {},
  }));
  return JSON.stringify({
    ...draft,
    scheduleCrons: sorted(draft.scheduleCrons),
    portfolioScheduleCrons: sorted(draft.portfolioScheduleCrons),
    autoApproveTypes: sorted(draft.autoApproveTypes),
    autopilotLevel: draft.autopilotLevel ?? 1,
    specialistAgents: agents.sort((a, b) => a.id.localeCompare(b.id)),
  });
}
