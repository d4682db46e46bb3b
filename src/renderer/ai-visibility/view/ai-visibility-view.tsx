/** AI visibility of all the owner's apps, one at a time. */

import { useQueryClient } from '@tanstack/react-query';
import { Sparkles } from 'lucide-react';
import { useState } from 'react';
import { aiVisibilityRoutes } from '#common/api/ai-visibility.ts';
import { MINUTE_MS } from '#common/times.ts';
import { AddAppButton } from '#renderer/data/add-app-button.tsx';
import { reload, useApiQuery } from '#renderer/data/api/hooks.ts';
import { CountryCombobox } from '#renderer/data/countries.tsx';
import { useKeptChoice } from '#renderer/data/kept-choice.ts';
import { appTitle, type UserApp } from '#renderer/data/user-apps.ts';
import { HeaderAppSelect } from '#renderer/ui/layout/header-pickers.tsx';
import { DashboardPageContent, PageEmptyState } from '#renderer/ui/layout/page.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { useLoadError } from '#renderer/ui/query-view.tsx';
import { ErrorState, LoadingState } from '#renderer/ui/states.tsx';
import { pickAiVisibilityCountry, pickPreferredAiVisibilityAppId } from '../gate.ts';
import { AppVisibility, type KeyPlaces } from './app-visibility.tsx';

/** One app a product. */
type AiVisibilityViewProps = KeyPlaces & { apps: readonly UserApp[] };

export function AiVisibilityView({ apps: allApps, ...places }: AiVisibilityViewProps) {
  const apps = allApps.filter(({ is_live }) => is_live);
  const catalogQuery = useApiQuery(aiVisibilityRoutes.listCatalog, {}, { staleTime: MINUTE_MS });
  const { data: catalog = [], isLoading, isFetching, refetch } = catalogQuery;
  const loadError = useLoadError(catalogQuery);
  const [rememberedId, remember] = useKeptChoice<string | null>('ai visibility app', null);
  const [chosenId, setChosenId] = useState<string | null>(null);
  const [countries, setCountries] = useState<Readonly<Record<string, string>>>({});
  const appId =
    chosenId ??
    pickPreferredAiVisibilityAppId({
      liveAppIds: apps.map(({ app_id }) => String(app_id)),
      catalog,
      rememberedAppId: rememberedId,
    });
  const app = apps.find(({ app_id }) => String(app_id) === appId);
  const country = countries[appId ?? ''] ?? pickAiVisibilityCountry({ appId, catalog });
  const queryClient = useQueryClient();
  usePageHeaderExtension({
    onRefresh: () => reload(queryClient, aiVisibilityRoutes),
    extraActions: app && (
      <>
        <HeaderAppSelect
          apps={apps}
          showAll={false}
          value={app.id}
          onChange={(rowId) => {
            const chosen = apps.find(({ id }) => id === rowId);
            if (!chosen) return;
            setChosenId(String(chosen.app_id));
            remember(String(chosen.app_id));
          }}
        />
        <CountryCombobox
          value={country}
          onValueChange={(code) => setCountries({ ...countries, [String(app.app_id)]: code })}
        />
      </>
    ),
  });
  // Without it an app that is set up for another country would be offered to be set up anew.
  if (loadError) {
    return (
      <DashboardPageContent>
        <ErrorState
          title="Couldn't load AI visibility"
          description={null}
          error={loadError}
          onRetry={() => void refetch()}
          retrying={isFetching}
        />
      </DashboardPageContent>
    );
  }
  if (isLoading) return <LoadingState size="page" />;
  if (!app) {
    return (
      <DashboardPageContent>
        <PageEmptyState
          icon={Sparkles}
          title="No app in a store yet"
          description="Once one of your apps is live, you see here how AI assistants recommend it."
        >
          <AddAppButton />
        </PageEmptyState>
      </DashboardPageContent>
    );
  }
  return (
    <div className="ui-fill">
      <AppVisibility key={`${appId} ${country}`} {...ofApp(app)} {...places} country={country} />
    </div>
  );
}

export const ofApp = (app: UserApp) => ({
  appId: String(app.app_id),
  appName: appTitle(app),
  ownerTrackId: app.store_app_id || String(app.app_id),
});
