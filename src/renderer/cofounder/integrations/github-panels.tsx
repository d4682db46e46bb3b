/** GitHub on its connection's page: what it reaches, and which repository belongs to which app. */

import { MoreHorizontal, Plus } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { GithubRepo, IntegrationRow } from '#common/api/integrations.ts';
import { asArray, fieldsOf, trimmedText } from '#common/loose-values.ts';
import { dedupeUserAppsByProduct, leadingBuildOf, productKeyOf } from '#common/products.ts';
import { AppMark } from '#renderer/data/app-mark.tsx';
import { useSession } from '#renderer/data/session.ts';
import { appTitle, type UserApp, useUserApps } from '#renderer/data/user-apps.ts';
import {
  Button,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatDateLong } from '#renderer/ui/formatters.ts';
import { Properties } from '#renderer/ui/layout/bar.tsx';
import { DashboardPanel } from '#renderer/ui/layout/panel.tsx';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#renderer/ui/overlays/menu.tsx';
import { EmptyState, FeedbackBanner, LoadingState } from '#renderer/ui/states.tsx';
import { CofounderErrorMessage } from '../cofounder-error.tsx';
import { useGithubRepos, useSaveIntegration } from './client.ts';
import { GithubRepoCombobox } from './github-repo-picker.tsx';

export function GithubConnectionDetails({ row }: { row: IntegrationRow }) {
  const { data, error, isLoading } = useGithubRepos(row);
  if (isLoading) return <LoadingState size="sm" label="Checking GitHub connection…" />;
  const repos = data?.repos ?? [];
  const installed = asArray(row.config.githubInstallations).map(
    (one) => trimmedText(fieldsOf(one).accountLogin) ?? 'unknown',
  );
  const accounts = [...new Set([...installed, ...repos.map(({ owner }) => owner)])].sort();
  return (
    <div className="grid gap-4">
      {error ? (
        <>
          <FeedbackBanner>Couldn't reach GitHub. Try reconnecting below.</FeedbackBanner>
          <CofounderErrorMessage error={row.last_error ?? error.message} />
        </>
      ) : (
        <FeedbackBanner tone="success">
          {repos.length === 1 ? '1 repository' : `${repos.length} repositories`} available for
          issues and pull requests.
        </FeedbackBanner>
      )}
      <Properties
        values={[
          ['GitHub accounts', accounts.join(', ') || '—'],
          ['Last updated', formatDateLong(row.updated_at)],
        ]}
      />
    </div>
  );
}

/** A product with the repository of its issues; `app` is null for one that isn't in the list any more. */
type Binding = { appId: string; app: UserApp | null; fullName: string };

/** All builds of a product have the same. */
function bindingsOf({ config }: IntegrationRow, apps: readonly UserApp[]): Binding[] {
  const bindings = new Map<string, Binding>();
  for (const [appId, binding] of Object.entries(fieldsOf(config.appRepos))) {
    const { owner, repo } = fieldsOf(binding);
    const build = apps.find((app) => String(app.app_id) === appId);
    const key = build ? productKeyOf(build) : appId;
    const builds = apps.filter((app) => productKeyOf(app) === key);
    if (!owner || !repo || bindings.has(key)) continue;
    bindings.set(key, { appId, app: leadingBuildOf(builds), fullName: `${owner}/${repo}` });
  }
  return [...bindings.values()];
}

const ADDING = 'new';

export function GithubAppRepoPanel({ row }: { row: IntegrationRow }) {
  const { userId } = useSession();
  const apps = useUserApps(userId).data ?? [];
  const { data, error, isLoading } = useGithubRepos(row);
  const [editing, setEditing] = useState<string | null>(null);
  const { mutate, isPending, variables, error: refusal } = useSaveIntegration();
  const repos = data?.repos ?? [];
  const bindings = bindingsOf(row, apps);
  const save = (appId: string, fullName: string) => {
    const [owner = '', repo = ''] = fullName.split('/');
    mutate(
      { provider: 'github', integrationConfig: { appRepos: { [appId]: { owner, repo } } } },
      { onSuccess: () => setEditing(null) },
    );
  };
  const isSaving = (appId: string) =>
    isPending && Object.hasOwn(fieldsOf(variables.integrationConfig?.appRepos), appId);
  const isReached = (fullName: string) =>
    !data || repos.some((repo) => repo.fullName.toLowerCase() === fullName.toLowerCase());
  const form = { repos, isLoading, isPending, onCancel: () => setEditing(null), onSave: save };
  return (
    <DashboardPanel
      title="Repository per product"
      description="One repo per app product — shared automatically across iOS and Android listings."
      action={
        <Button
          variant="outline"
          size="sm"
          disabled={apps.length === 0 || editing === ADDING}
          onClick={() => setEditing(ADDING)}
        >
          <Plus aria-hidden />
          Add mapping
        </Button>
      }
      className="bg-card"
    >
      {(error ?? refusal) && (
        <div className="p-4 pb-0">
          {error && <FeedbackBanner tone="warning">{error.message}</FeedbackBanner>}
          <Failure error={refusal} what="Couldn't save" />
        </div>
      )}
      {editing === ADDING && <NewBinding apps={apps} bindings={bindings} {...form} />}
      {bindings.length === 0 && editing !== ADDING && (
        <EmptyState
          tone="plain"
          dense
          title="No mappings yet"
          description="Until an app has a repository, its issues can't be opened."
        />
      )}
      <ul className="divide-y divide-border">
        {bindings.map(({ appId, app, fullName }) =>
          editing === appId ? (
            <li key={appId}>
              <BindingForm {...form} appId={appId} current={fullName}>
                <AppOptionLabel app={app} appId={appId} />
              </BindingForm>
            </li>
          ) : (
            <li key={appId} className="flex h-14 items-center gap-3 pr-2 pl-4">
              <span className="grid min-w-0 flex-1 gap-0.5">
                <AppOptionLabel app={app} appId={appId} />
                <span
                  className={cx(
                    'truncate font-mono text-label',
                    isReached(fullName) ? 'text-muted' : 'text-destructive',
                  )}
                >
                  {fullName}
                  {!isReached(fullName) && ' — out of reach'}
                </span>
              </span>
              <RowMenu
                isSaving={isSaving(appId)}
                onUpdate={() => setEditing(appId)}
                onRemove={() => save(appId, '')}
              />
            </li>
          ),
        )}
      </ul>
    </DashboardPanel>
  );
}

const AppOptionLabel = ({ app, appId }: { app: UserApp | null; appId: string }) => (
  <span className="flex min-w-0 items-center gap-2 font-medium">
    {app && <AppMark app={app} className="size-5 rounded text-caption" />}
    <span className="truncate">{app ? appTitle(app) : `App ${appId}`}</span>
  </span>
);

type RowMenuProps = { isSaving: boolean; onUpdate: () => void; onRemove: () => void };

const RowMenu = ({ isSaving, onUpdate, onRemove }: RowMenuProps) => (
  <DropdownMenu>
    <DropdownMenuTrigger asChild>
      <Button variant="ghost" size="icon-sm" aria-label="Actions" isBusy={isSaving}>
        <MoreHorizontal aria-hidden />
      </Button>
    </DropdownMenuTrigger>
    <DropdownMenuContent align="end">
      <DropdownMenuItem onSelect={onUpdate}>Update</DropdownMenuItem>
      <DropdownMenuSeparator />
      <DropdownMenuItem variant="destructive" onSelect={onRemove}>
        Remove
      </DropdownMenuItem>
    </DropdownMenuContent>
  </DropdownMenu>
);

type FormProps = {
  repos: readonly GithubRepo[];
  isLoading: boolean;
  isPending: boolean;
  onCancel: () => void;
  onSave: (appId: string, fullName: string) => void;
};

type NewBindingProps = FormProps & { apps: readonly UserApp[]; bindings: readonly Binding[] };

/** Offers the products that have no repository yet. */
function NewBinding({ apps, bindings, ...form }: NewBindingProps) {
  const products = dedupeUserAppsByProduct(apps);
  const free = products.filter((app) => !bindings.some((binding) => binding.app?.id === app.id));
  const offered = free.length > 0 ? free : products;
  const [chosen, setChosen] = useState(String(offered[0]?.app_id ?? ''));
  const app = offered.find((one) => String(one.app_id) === chosen) ?? null;
  return (
    <div className={cx(bindings.length > 0 && 'border-b border-border')}>
      <BindingForm {...form} appId={chosen} current="">
        <Select value={chosen} onValueChange={setChosen}>
          <SelectTrigger aria-label="App" className="w-56">
            <SelectValue placeholder="App">
              {app && <AppOptionLabel app={app} appId={chosen} />}
            </SelectValue>
          </SelectTrigger>
          <SelectContent>
            {offered.map((one) => (
              <SelectItem key={one.id} value={String(one.app_id)}>
                <AppOptionLabel app={one} appId={String(one.app_id)} />
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      </BindingForm>
    </div>
  );
}

type BindingFormProps = FormProps & { appId: string; current: string; children: ReactNode };

function BindingForm({
  repos,
  isLoading,
  isPending,
  onCancel,
  onSave,
  appId,
  current,
  children,
}: BindingFormProps) {
  const [fullName, setFullName] = useState(current);
  const canSave = appId !== '' && fullName !== '' && fullName !== current;
  return (
    <form
      className="flex items-center gap-3 p-4"
      onSubmit={(event) => {
        event.preventDefault();
        onSave(appId, fullName);
      }}
    >
      {children}
      <GithubRepoCombobox
        repos={repos}
        value={fullName}
        onValueChange={setFullName}
        isLoading={isLoading}
        disabled={isPending}
      />
      <Button variant="ghost" disabled={isPending} onClick={onCancel}>
        Cancel
      </Button>
      <Button type="submit" disabled={!canSave} isBusy={isPending}>
        Save
      </Button>
    </form>
  );
}
