/** The settings that the owner edits, until they are saved together. */

import { useEffect } from 'react';
import { create } from 'zustand';
import type { ApiPreferences } from '#common/cofounder-preferences.ts';
import { useSession } from '#renderer/data/session.ts';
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

/** They wait here while their owner looks at another page. */
const useKept = create<{ ownerEmail: string | null; edits: Edits }>(() => ({
  ownerEmail: null,
  edits: {},
}));
const NO_EDITS: Edits = {};

function useEdits() {
  const { ownerEmail } = useSession();
  const kept = useKept();
  const setEdits = (change: (now: Edits) => Edits) =>
    useKept.setState((now) => ({
      ownerEmail,
      edits: change(now.ownerEmail === ownerEmail ? now.edits : NO_EDITS),
    }));
  return [kept.ownerEmail === ownerEmail ? kept.edits : NO_EDITS, setEdits] as const;
}

export function usePreferencesDraft() {
  const preferences = usePreferences();
  const { data: stored, isPending, isFetching, refetch } = preferences;
  // The chat, Telegram and other screens change settings too, so only the owner's own edits are kept here.
  const [edits, setEdits] = useEdits();
  // Loading anew means another co-founder with settings of its own; a mere refresh keeps the edits.
  useEffect(() => {
    if (isPending) useKept.setState({ edits: NO_EDITS });
  }, [isPending]);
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
    /** Nothing was ever saved, which also means that the co-founder hasn't started. */
    isFirst: stored === null,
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
