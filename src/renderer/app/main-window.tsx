import { Activity, lazy, Suspense, useEffect, useLayoutEffect } from 'react';
import { getLocalDataset } from '#common/datasets.ts';
import { AddAppDialogProvider } from '#renderer/data/add-app-context.tsx';
import { hostedService } from '#renderer/data/bridge.ts';
import { THIS_MACHINE } from '#renderer/data/machine.ts';
import { probeHostedService, useReachability } from '#renderer/data/reachability.ts';
import { useSessionStore } from '#renderer/data/session.ts';
import { TerminalPanel } from '#renderer/terminal/terminal-panel.tsx';
import { Button } from '#renderer/ui/controls.tsx';
import { ErrorBoundary } from '#renderer/ui/error-boundary.tsx';
import { usePageFocus } from '#renderer/ui/layout/page-focus.ts';
import { ErrorState, FeedbackBanner, LoadingState } from '#renderer/ui/states.tsx';
import { useAskWindow } from './ask-window-store.ts';
import { HeaderRegistries } from './frame/header-content.tsx';
import { Sidebar } from './frame/sidebar.tsx';
import { TopBar } from './frame/top-bar.tsx';
import { UpdateBanner } from './frame/updates.tsx';
import type { Screen, Shell } from './shell.ts';
import { usePalette } from './use-palette.ts';
import { changePlace } from './use-place.ts';
import { useSettingsFocus } from './use-settings-focus.ts';
import { useShell } from './use-shell.ts';
import { getDashboardPageTitle, SETTINGS, VIEWS } from './views.tsx';

const CommandPalette = lazy(async () => ({
  default: (await import('./command-palette.tsx')).DesktopCommandPalette,
}));
const AddAppDialog = lazy(async () => ({
  default: (await import('./add-app/add-app-dialog.tsx')).AddAppDialog,
}));
const AskWindow = lazy(async () => ({
  default: (await import('./ask-window.tsx')).AskWindow,
}));
const SignInAgain = lazy(async () => ({
  default: (await import('./login/sign-in-again.tsx')).SignInAgain,
}));

const setAddAppOpen = (isAddAppOpen: boolean) => changePlace((now) => ({ ...now, isAddAppOpen }));

/** The window of a signed-in user: `userId` owns what it shows. */
export function MainWindow({ userId }: { userId: string }) {
  const { shell, place, refreshPage } = useShell(userId);
  const { view } = place;
  const areSettingsOpen = place.settings !== null;
  const [isPaletteOpen, setIsPaletteOpen] = usePalette();
  const hasExpired = useSessionStore((state) => state.hasExpired);
  const { isReachable } = useReachability();
  const askWindow = useAskWindow((state) => state.window);
  // What only waits for the user loads after the first view.
  const isSettled = shell.overview !== null || shell.overviewError !== null;
  useEffect(() => {
    if (isSettled) requestIdleCallback(preloadViews);
  }, [isSettled]);
  const { settings, page } = useSettingsFocus(areSettingsOpen);
  const shown = `${view} ${place.appId} ${place.localDataset}`;
  // biome-ignore lint/correctness/useExhaustiveDependencies: another page begins at its top
  useLayoutEffect(() => {
    page.current?.scrollTo(0, 0);
  }, [shown, page]);
  usePageFocus(page, shown);
  const entry = VIEWS.find(({ id }) => id === view) ?? VIEWS[0];
  const title = getDashboardPageTitle(view, getLocalDataset(shell.localDataset).label);
  return (
    <AddAppDialogProvider open={place.isAddAppOpen} onOpenChange={setAddAppOpen}>
      <div className="flex h-full flex-col">
        <div className="min-h-0 flex-1">
          {/* Behind the settings the dashboard keeps all that it holds. */}
          <Activity mode={areSettingsOpen ? 'hidden' : 'visible'}>
            <div className="relative flex h-full">
              <Button
                variant="secondary"
                size="sm"
                onClick={() => page.current?.focus()}
                className="absolute top-3.5 left-3 z-10 not-focus:sr-only"
              >
                Skip to the page
              </Button>
              <Sidebar shell={shell} view={view} onSearch={() => setIsPaletteOpen(true)} />
              <HeaderRegistries>
                <div className="flex min-w-0 flex-1 flex-col">
                  <TopBar title={title} onPageRefresh={refreshPage} />
                  {!isReachable && <Unreachable />}
                  <main
                    ref={page}
                    tabIndex={-1}
                    data-page
                    // What the keyboard reaches isn't covered by the tabs that stay.
                    className="min-h-0 flex-1 scroll-pt-24 overflow-y-auto outline-none"
                  >
                    {entry && <ShownScreen key={view} screen={entry.screen} shell={shell} />}
                  </main>
                </div>
              </HeaderRegistries>
            </div>
          </Activity>
          {areSettingsOpen && (
            <section
              ref={settings}
              tabIndex={-1}
              data-page
              aria-label="Settings"
              className="h-full outline-none"
            >
              <ShownScreen screen={SETTINGS} shell={shell} />
            </section>
          )}
        </div>
        <TerminalPanel />
      </div>
      <UpdateBanner />
      <Suspense fallback={null}>
        {isSettled && (
          <>
            <CommandPalette shell={shell} open={isPaletteOpen} onOpenChange={setIsPaletteOpen} />
            <AddAppDialog
              userId={userId}
              existingApps={shell.allApps}
              onAppAdded={() => shell.reloadApps()}
              connections={shell.overview?.connections ?? []}
              onConnect={(provider) => shell.openSettings('connections', provider)}
            />
          </>
        )}
      </Suspense>
      <Suspense fallback={null}>{askWindow && <AskWindow window={askWindow} />}</Suspense>
      <Suspense fallback={null}>{hasExpired && <SignInAgain />}</Suspense>
    </AddAppDialogProvider>
  );
}

/**
 * One after the other while the user does nothing. An app's page is first: the sidebar and the overview
 * offer every app.
 */
async function preloadViews(): Promise<void> {
  await VIEWS.find(({ id }) => id === 'app')?.screen.preload();
  for (const { screen } of VIEWS) {
    await new Promise((resolve) => requestIdleCallback(resolve));
    await screen.preload();
  }
}

function ShownScreen({ screen, shell }: { screen: Screen; shell: Shell }) {
  return (
    <ErrorBoundary className="min-h-full">
      <Suspense fallback={<LoadingState size="page" />}>
        <DrawnScreen screen={screen} shell={shell} />
      </Suspense>
    </ErrorBoundary>
  );
}

function DrawnScreen({ screen, shell }: { screen: Screen; shell: Shell }) {
  return screen(shell) ?? <Awaited error={shell.overviewError} onRetry={shell.refresh} />;
}

/** A screen draws nothing while the overview that it needs isn't there. */
function Awaited({ error, onRetry }: { error: Error | null; onRetry: () => Promise<void> }) {
  if (!error) return <LoadingState size="page" />;
  return <ErrorState error={error} onRetry={onRetry} className="m-6" />;
}

function Unreachable() {
  return (
    <FeedbackBanner tone="warning" className="mx-6 mt-3">
      <span className="flex flex-wrap items-center gap-x-3">
        {hostedService().isLocal
          ? `The account service on ${THIS_MACHINE} does not answer. It is being started again.`
          : `Orvanta's servers can't be reached. What lies on ${THIS_MACHINE} stays available.`}
        <Button variant="link" size="xs" onClick={() => probeHostedService()} className="-my-1">
          Try again
        </Button>
      </span>
    </FeedbackBanner>
  );
}
