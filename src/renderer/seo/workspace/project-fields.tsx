/** What a project watches: the same fields for a new one and in its settings. */

import type { NewSeoProject, SeoProject } from '#common/seo.ts';
import { getStorefront } from '#common/storefronts.ts';
import { UserAppSelect } from '#renderer/app-stores/user-app-select.tsx';
import { CountryCombobox } from '#renderer/data/countries.tsx';
import { appTitle, type UserApp } from '#renderer/data/user-apps.ts';
import { Input, SegmentedControl } from '#renderer/ui/controls.tsx';
import { Field } from '#renderer/ui/field.tsx';
import { linkTo } from './project-app.ts';

type ProjectDraft = {
  name: string;
  /** `NO_APP` for none. */
  userAppId: string;
  websiteUrl: string;
  appStoreUrl: string;
  country: string;
  device: string;
};

export const NO_APP = 'none';

export const NEW_DRAFT: ProjectDraft = {
  name: '',
  userAppId: NO_APP,
  websiteUrl: '',
  appStoreUrl: '',
  country: 'us',
  device: 'desktop',
};

export const draftOf = (project: SeoProject): ProjectDraft => ({
  name: project.name,
  userAppId: project.userAppId ?? NO_APP,
  websiteUrl: project.websiteUrl ?? '',
  appStoreUrl: project.appStoreUrl ?? '',
  country: project.country,
  device: project.device,
});

/** Leaves out what stays as it `was`: an app that isn't in the list any more, a language chosen elsewhere. */
export function fieldsOfDraft(
  draft: ProjectDraft,
  apps: readonly UserApp[],
  was?: SeoProject,
): NewSeoProject {
  const app = apps.find(({ id }) => id === draft.userAppId);
  const language = getStorefront(draft.country)?.language;
  return {
    name: draft.name.trim(),
    websiteUrl: draft.websiteUrl.trim() || null,
    appStoreUrl: draft.appStoreUrl.trim() || null,
    country: draft.country,
    device: draft.device,
    ...(draft.userAppId !== (was?.userAppId ?? NO_APP) && {
      userAppId: app?.id ?? null,
      appId: app?.store_app_id || null,
    }),
    // Search data exist only for a country and a language that belong together.
    ...(draft.country !== was?.country && language && { languageCode: language }),
  };
}

/** An app brings its page in the store, and a project without a name takes the app's. */
export function withApp(draft: ProjectDraft, userAppId: string, apps: readonly UserApp[]) {
  const app = apps.find(({ id }) => id === userAppId);
  if (!app) return { ...draft, userAppId };
  return {
    ...draft,
    userAppId,
    name: draft.name.trim() ? draft.name : appTitle(app),
    appStoreUrl: linkTo(app, draft.appStoreUrl).appStoreUrl ?? '',
  };
}

const DEVICES = [
  { value: 'desktop', label: 'Desktop' },
  { value: 'mobile', label: 'Mobile' },
] as const;

type ProjectFieldsProps = {
  draft: ProjectDraft;
  onChange: (draft: ProjectDraft) => void;
  /** All builds. */
  apps: readonly UserApp[];
};

export function ProjectFields({ draft, onChange, apps }: ProjectFieldsProps) {
  const text = (key: 'name' | 'websiteUrl' | 'appStoreUrl') => ({
    value: draft[key],
    onChange: (event: { target: { value: string } }) =>
      onChange({ ...draft, [key]: event.target.value }),
  });
  return (
    <div className="grid grid-cols-2 gap-x-4 gap-y-3">
      <Field label="App">
        {() => (
          <UserAppSelect
            apps={apps}
            value={draft.userAppId}
            includeNone
            noneValue={NO_APP}
            onValueChange={(userAppId) => onChange(withApp(draft, userAppId, apps))}
          />
        )}
      </Field>
      <Field label="Name">{(described) => <Input {...described} {...text('name')} />}</Field>
      <Field label="Website">
        {(described) => (
          <Input
            {...described}
            inputMode="url"
            placeholder="https://example.com"
            {...text('websiteUrl')}
          />
        )}
      </Field>
      <Field label="App Store page">
        {(described) => (
          <Input
            {...described}
            inputMode="url"
            placeholder="https://apps.apple.com/us/app/id…"
            {...text('appStoreUrl')}
          />
        )}
      </Field>
      <Field label="Searches from">
        {() => (
          <CountryCombobox
            value={draft.country}
            onValueChange={(country) => onChange({ ...draft, country: country.toLowerCase() })}
            triggerClassName="h-8 w-full border-strong bg-card text-body font-normal"
          />
        )}
      </Field>
      <Field label="Device">
        {() => (
          <SegmentedControl
            aria-label="Device"
            options={DEVICES}
            value={draft.device === 'mobile' ? 'mobile' : 'desktop'}
            onValueChange={(device) => onChange({ ...draft, device })}
          />
        )}
      </Field>
    </div>
  );
}
