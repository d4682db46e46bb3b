/** What happens once when the page loads, in its order. */

import { type QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { type ReactNode, StrictMode } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { KEYCHAIN_CLOSED } from '#bridge/hosted-service.ts';
import { asRecord } from '#common/loose-values.ts';
import { CofounderLocalBootstrap } from '#renderer/cofounder/local-sync.ts';
import { useReachability } from '#renderer/data/reachability.ts';
import {
  initSupabase,
  onOwnerChange,
  renewSession,
  useSessionStore,
} from '#renderer/data/session.ts';
import { bindSyncActivityIpc } from '#renderer/data/sync-activity.ts';
import { bindUpdateStatus } from '#renderer/data/update-status.ts';
import { bindLocalChat } from '#renderer/local-chat/conversation.ts';
import { bindTerminalIpc } from '#renderer/terminal/store.ts';
import { ErrorBoundary } from '#renderer/ui/error-boundary.tsx';
import { TooltipProvider } from '#renderer/ui/overlays/tooltip.tsx';
import { ErrorState, getErrorMessage } from '#renderer/ui/states.tsx';
import { App, loginScreen } from './app.tsx';
import { useAskWindow } from './ask-window-store.ts';
import { getQueryClient } from './query-client.ts';
import { moveChat, startAnew, usePlace } from './use-place.ts';
import { VIEWS } from './views.tsx';

export async function startPage(): Promise<void> {
  document.documentElement.classList.add('dark');
  // Begins only with the first text otherwise, which is then laid out twice: first in a font that must be looked for.
  void document.fonts.load('1rem "Inter Variable"');
  const element = document.getElementById('root');
  if (!element) throw new Error('The page has no #root element.');
  const root = createRoot(element);
  // All at once: the next picture of the window is the whole screen.
  const draw = (content: ReactNode) => flushSync(() => root.render(content));
  const queryClient = getQueryClient();
  try {
    await initSupabase();
    // Few keys name the owner whose data they hold.
    onOwnerChange(() => {
      queryClient.clear();
      useAskWindow.getState().window?.close();
      startAnew();
    });
    useReachability.subscribe(({ isReachable }) => {
      if (isReachable) void catchUp(queryClient);
    });
    useSessionStore.subscribe(({ session, hasExpired }, before) => {
      if (before.hasExpired && session && !hasExpired) void reloadFailed(queryClient);
    });
    bindSyncActivityIpc();
    bindUpdateStatus();
    bindTerminalIpc();
    bindLocalChat({ queryClient, moveChat });
    await preloadFirstScreen();
    draw(
      <StrictMode>
        <QueryClientProvider client={queryClient}>
          <TooltipProvider>
            <ErrorBoundary title="Orvanta hit an error" className="min-h-screen">
              <App />
            </ErrorBoundary>
            <CofounderLocalBootstrap />
          </TooltipProvider>
        </QueryClientProvider>
      </StrictMode>,
    );
  } catch (error) {
    const isLocked = asRecord(error)?.code === KEYCHAIN_CLOSED;
    draw(
      <ErrorState
        title={isLocked ? 'Unlock your keychain' : 'Orvanta could not start'}
        description={
          isLocked
            ? 'Your sign-in and your keys lie there, and nothing of them is lost.'
            : 'Quit the application and start it again.'
        }
        error={getErrorMessage(error)}
        onRetry={() => location.reload()}
        className="m-6"
      />,
    );
  }
  document.getElementById('boot-splash')?.remove();
}

/** Drawn without it, the window would stay empty for a third of a second. Screens want to know the owner. */
async function preloadFirstScreen(): Promise<void> {
  const { view } = usePlace.getState();
  const isSignedIn = useSessionStore.getState().session !== null;
  const shown = isSignedIn ? VIEWS.find(({ id }) => id === view)?.screen : loginScreen;
  await shown?.preload();
}

/** The hosted service is back: what failed meanwhile loads by itself. */
async function catchUp(queryClient: QueryClient): Promise<void> {
  await renewSession();
  await reloadFailed(queryClient);
}

const reloadFailed = (queryClient: QueryClient): Promise<void> =>
  queryClient.refetchQueries({ predicate: ({ state }) => state.status === 'error' });
