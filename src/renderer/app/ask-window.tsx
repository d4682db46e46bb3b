import { AppWindow } from 'lucide-react';
import { createPortal } from 'react-dom';
import {
  type CofounderNav,
  CofounderNavProvider,
  useCofounderNav,
} from '#renderer/cofounder/navigation.tsx';
import { ChatConversation } from '#renderer/cofounder/overview/chat-page.tsx';
import { useChat } from '#renderer/cofounder/overview/use-chat.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { useSession } from '#renderer/data/session.ts';
import { appTitle } from '#renderer/data/user-apps.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { ErrorBoundary } from '#renderer/ui/error-boundary.tsx';
import { TooltipHome } from '#renderer/ui/overlays/tooltip.tsx';
import { placeActions } from './use-place.ts';

const CHAT: CofounderNav = { section: 'chat' };

const SUGGESTIONS = [
  'What changed since the last briefing?',
  'Which keyword should I go after this week?',
  'Any review spikes I should answer?',
];

/** The same chat as in the main window. Its links lead there, and it makes room. */
export function AskWindow({ window: own }: { window: Window }) {
  const openInMainWindow = (nav: CofounderNav) => {
    placeActions.closeSettings();
    placeActions.goTo('cofounder', nav);
    desktop().showMainWindow().catch(console.warn);
    own.close();
  };
  return createPortal(
    <TooltipHome value={own.document.body}>
      <CofounderNavProvider nav={CHAT} onNavigate={openInMainWindow} hasPage={() => true}>
        <ErrorBoundary className="min-h-screen">
          <AskPanel />
        </ErrorBoundary>
      </CofounderNavProvider>
    </TooltipHome>,
    own.document.body,
  );
}

function AskPanel() {
  const { userId } = useSession();
  const { navigate } = useCofounderNav();
  const chat = useChat(userId, undefined);
  const app = chat.apps.data?.find(({ app_id }) => String(app_id) === chat.appId);
  return (
    <div className="flex h-screen flex-col">
      <header className="flex items-center justify-between gap-3 border-b border-border px-4 py-2">
        <h1 className="truncate font-semibold">{app ? appTitle(app) : 'Co-founder'}</h1>
        <Button variant="ghost" size="sm" onClick={() => navigate(CHAT)}>
          <AppWindow aria-hidden />
          Open in Orvanta
        </Button>
      </header>
      <main className="min-h-0 flex-1">
        <ChatConversation chat={chat} suggestions={SUGGESTIONS} />
      </main>
    </div>
  );
}
