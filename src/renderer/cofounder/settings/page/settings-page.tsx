import type { ComponentType, ReactNode } from 'react';
import { Button } from '#renderer/ui/controls.tsx';
import { TabsContent, TabsTrigger } from '#renderer/ui/layout/tabs.tsx';
import {
  SettingsPageShell,
  SettingsStickyFooter,
  SettingsTabsBar,
} from '#renderer/ui/settings-page.tsx';
import { ErrorState, Skeleton } from '#renderer/ui/states.tsx';
import { useCofounderBreadcrumb, useCofounderNav } from '../../navigation.tsx';
import type { PreferencesPatch } from '../../preferences-draft.ts';
import { BusinessTab } from '../business/business-tab.tsx';
import { CommitmentsTab } from '../commitments.tsx';
import { FinanceTab } from '../finance.tsx';
import { GoalsTab } from '../goals.tsx';
import { LlmSettingsSection } from '../model-settings.tsx';
import { CofounderRuntimeSection } from '../runtime-section.tsx';
import { SavedMark } from '../saved-mark.tsx';
import { AutopilotTab } from './autopilot-tab.tsx';
import { BriefingsTab } from './briefings-tab.tsx';
import { GeneralTab } from './general-tab.tsx';
import { type PatchPreferences, usePreferencesDraft } from './preferences-draft-state.ts';

type Preferences = ReturnType<typeof usePreferencesDraft>;

type SettingsTab = {
  /** In the address of the page, `?tab=`. */
  id: string;
  label: string;
  /** For the window's search. */
  search: string;
  content: (access: { preferences: Preferences; openTab: (id: string) => void }) => ReactNode;
  /** Edits what the page's own button saves; the others save by themselves. */
  isDraft?: boolean;
};

/** A new tab is one entry; the first one opens unless another is asked for. */
export const SETTINGS_TABS: readonly SettingsTab[] = [
  {
    id: 'general',
    label: 'General',
    search: 'language persona instructions timezone',
    content: ({ preferences }) => <PreferencesTab preferences={preferences} content={GeneralTab} />,
    isDraft: true,
  },
  {
    id: 'autopilot',
    label: 'Autopilot',
    search: 'approve autonomy limits dry run',
    content: ({ preferences }) => (
      <PreferencesTab preferences={preferences} content={AutopilotTab} />
    ),
    isDraft: true,
  },
  { id: 'business', label: 'Business', search: 'company profile', content: () => <BusinessTab /> },
  { id: 'goals', label: 'Goals', search: 'targets', content: () => <GoalsTab /> },
  {
    id: 'commitments',
    label: 'Commitments',
    search: 'promises',
    content: () => <CommitmentsTab />,
  },
  {
    id: 'finance',
    label: 'Finance',
    search: 'costs burn runway cash currency',
    content: () => <FinanceTab />,
  },
  {
    id: 'briefings',
    label: 'Briefings',
    search: 'schedule morning time hour topics slack mail',
    content: ({ preferences }) => (
      <PreferencesTab preferences={preferences} content={BriefingsTab} />
    ),
    isDraft: true,
  },
  {
    id: 'models',
    label: 'Models',
    search: 'api key llm openai anthropic gemini deepseek',
    content: () => <LlmSettingsSection />,
  },
  {
    id: 'runtime',
    label: 'Runs on',
    search: 'database postgres cloud local',
    content: ({ openTab }) => (
      <CofounderRuntimeSection onOpenModelSettings={() => openTab('models')} />
    ),
  },
];

const DEFAULT_TAB = 'general';

const isTab = (id: string | undefined): id is string => SETTINGS_TABS.some((tab) => tab.id === id);

export function CofounderSettingsPage({ initialTab }: { initialTab?: string }) {
  useCofounderBreadcrumb([{ label: 'Settings' }]);
  const { navigate } = useCofounderNav();
  const tab = isTab(initialTab) ? initialTab : DEFAULT_TAB;
  const openTab = (id: string) =>
    navigate({ section: 'settings', ...(id !== DEFAULT_TAB && { search: { tab: id } }) });
  const preferences = usePreferencesDraft();
  const isDraftShown = SETTINGS_TABS.some(({ id, isDraft }) => id === tab && isDraft);
  return (
    <SettingsPageShell
      hideIntro
      value={tab}
      onValueChange={openTab}
      footer={isDraftShown && preferences.draft && <SaveBar preferences={preferences} />}
    >
      <SettingsTabsBar aria-label="Settings of the co-founder">
        {SETTINGS_TABS.map(({ id, label }) => (
          <TabsTrigger key={id} value={id}>
            {label}
          </TabsTrigger>
        ))}
      </SettingsTabsBar>
      {SETTINGS_TABS.map(({ id, content }) => (
        <TabsContent key={id} value={id} className="grid gap-8">
          {id === tab && content({ preferences, openTab })}
        </TabsContent>
      ))}
    </SettingsPageShell>
  );
}

type PreferencesTabProps = {
  preferences: Preferences;
  content: ComponentType<{ draft: PreferencesPatch; onPatch: PatchPreferences }>;
};

function PreferencesTab({ preferences, content: Content }: PreferencesTabProps) {
  const { draft, patch, loadError, isLoading, reload } = preferences;
  if (draft) return <Content draft={draft} onPatch={patch} />;
  if (!loadError) return <SettingsSkeleton />;
  return (
    <>
      <ErrorState
        title="Couldn't load co-founder settings"
        description={null}
        error={loadError}
        onRetry={reload}
        retrying={isLoading}
      />
      <CofounderRuntimeSection />
    </>
  );
}

function SettingsSkeleton() {
  return (
    <>
      <Skeleton className="h-8" />
      <Skeleton className="h-48" />
      <Skeleton className="h-48" />
    </>
  );
}

function SaveBar({ preferences }: { preferences: Preferences }) {
  const { isFirst, isDirty, isSaving, isSaved, saveError, save } = preferences;
  const unsaved = isFirst ? 'Your co-founder starts once you save' : 'Not saved yet';
  return (
    <SettingsStickyFooter>
      <span className="min-w-0 text-label wrap-anywhere">
        {saveError ? (
          <span role="alert" className="text-destructive">
            {saveError}
          </span>
        ) : isSaved ? (
          <SavedMark />
        ) : (
          <span className="text-muted">{isDirty ? unsaved : 'Everything is saved'}</span>
        )}
      </span>
      <Button disabled={!isDirty} isBusy={isSaving} onClick={save}>
        Save
      </Button>
    </SettingsStickyFooter>
  );
}
