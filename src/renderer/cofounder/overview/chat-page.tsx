import { Bot, MessagesSquare } from 'lucide-react';
import { useEffect, useLayoutEffect, useRef } from 'react';
import { cutText } from '#common/short-text.ts';
import { AddAppButton } from '#renderer/data/add-app-button.tsx';
import { isWorkerDown } from '#renderer/data/api/error.ts';
import { AppPicker } from '#renderer/data/app-labels.tsx';
import { hostedService } from '#renderer/data/bridge.ts';
import { useSession } from '#renderer/data/session.ts';
import { ConversationScroller } from '#renderer/ui/chat/conversation-scroller.tsx';
import { Button, buttonVariants } from '#renderer/ui/controls.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, LoadingState } from '#renderer/ui/states.tsx';
import { CofounderLink, type CofounderNav, useCofounderBreadcrumb } from '../navigation.tsx';
import { useCofounderRuntime } from '../settings/runtime.ts';
import { Composer } from './composer.tsx';
import type { FollowUp, Review } from './conversation.ts';
import { editAgain, pickApp, takeUpLink } from './conversation-store.ts';
import { ProposalRow } from './proposal-row.tsx';
import { TurnBlock, textOfTurn } from './turn-block.tsx';
import { useChat } from './use-chat.ts';

/** To start with: each can be answered from what the co-founder's tools read. */
const starterQuestions = () => [
  'What changed since the last briefing?',
  'Which keyword should I go after this week?',
  'Any localization drafts I need to publish?',
  'What did competitors change recently?',
  // Only the hosted service has an inbox of Reddit's threads.
  hostedService().isLocal
    ? 'How did my apps do last week?'
    : 'Show high-intent Reddit opportunities in my inbox',
  'How is Google Play performing vs last month?',
  "What's pending in my action queue?",
];

const MAX_PROMPT_CHARS = 600;

/** The chat about an app, with a question ready to send. */
export function askCofounderNav(appId: string, prompt: string): CofounderNav {
  const question = cutText(prompt.replace(/\s+/g, ' ').trim(), MAX_PROMPT_CHARS);
  return { section: 'chat', search: { app: appId, q: question } };
}

type ChatPageProps = {
  /** An app, and a question to put into the box. */
  link?: { app?: string; q?: string };
};

export function ChatPage({ link }: ChatPageProps) {
  useCofounderBreadcrumb([{ label: 'Chat' }]);
  useLayoutEffect(() => {
    if (link) takeUpLink(link);
  }, [link]);
  const { userId } = useSession();
  const chat = useChat(userId, link?.app);
  const { appId, history } = chat;
  usePageHeaderExtension({
    extraActions: <AppPicker apps={chat.apps.data ?? []} value={appId} onChange={pickApp} />,
    onRefresh: async () => {
      await history.refetch();
    },
    refreshing: history.isFetching,
  });
  return <ChatConversation chat={chat} />;
}

type ChatConversationProps = {
  chat: ReturnType<typeof useChat>;
  suggestions?: readonly string[];
};

/** The chat itself, wherever it is shown. */
export function ChatConversation({
  chat,
  suggestions = starterQuestions(),
}: ChatConversationProps) {
  const { appId, turns, isAsking } = chat;
  const lastTurn = turns.at(-1);
  const input = useRef<HTMLTextAreaElement>(null);
  const hasApp = appId !== null;
  useEffect(() => {
    if (hasApp) input.current?.focus();
  }, [hasApp]);
  /** For buttons that go away when they are pressed: the keyboard stays where the next words go. */
  const sendFromButton = (question: string, answeredTurnId?: string) => {
    void chat.send(question, answeredTurnId);
    input.current?.focus();
  };
  return (
    <div className="flex h-full flex-col">
      <ConversationScroller
        entries={turns}
        keyOf={({ id }) => id}
        textOf={textOfTurn}
        state={`${turns.length} ${isAsking} ${lastTurn && chat.followUpOf(lastTurn.id)?.turnId}`}
        beginning={
          <BeforeTheFirstTurn chat={chat} suggestions={suggestions} onSend={sendFromButton} />
        }
      >
        {(turn) => (
          <TurnBlock
            turn={turn}
            canRetry={!isAsking}
            onRetry={() => chat.retry(turn)}
            onEdit={() => {
              editAgain(turn);
              input.current?.focus();
            }}
          >
            <NextSteps
              followUp={chat.followUpOf(turn.id)}
              reviews={chat.reviews}
              onReview={chat.review}
              onAccept={() => sendFromButton('Do it', turn.id)}
            />
          </TurnBlock>
        )}
      </ConversationScroller>
      <div className="mx-auto w-full max-w-3xl px-6 pb-6">
        <Composer hasApp={hasApp} onSend={chat.send} inputRef={input} />
      </div>
    </div>
  );
}

type BeforeTheFirstTurnProps = Required<ChatConversationProps> & {
  onSend: (question: string) => void;
};

function BeforeTheFirstTurn({ chat, suggestions, onSend }: BeforeTheFirstTurnProps) {
  const { apps, appId, history } = chat;
  if (!appId) {
    return (
      <QueryView
        query={apps}
        loading={<LoadingState className="flex-1" />}
        failure="Couldn't load your apps"
        className="m-auto"
      >
        {() => <NoApp />}
      </QueryView>
    );
  }
  return (
    <QueryView
      query={history}
      loading={<HistoryLoading />}
      failure="Couldn't load chat history"
      failureAction={(error) => isWorkerDown(error) && <RuntimeLink />}
      className="m-auto"
    >
      {() => (
        <EmptyState
          tone="plain"
          icon={Bot}
          title="Ask your co-founder anything"
          description="Reviews, keywords, revenue, competitors — it answers with your real data."
          action={
            <span className="grid gap-2">
              {suggestions.map((question) => (
                <Button key={question} variant="outline" onClick={() => onSend(question)}>
                  {question}
                </Button>
              ))}
            </span>
          }
          className="m-auto"
        />
      )}
    </QueryView>
  );
}

/** A co-founder on this machine may only just be starting, which takes longer than reading. */
function HistoryLoading() {
  const { data: runtime } = useCofounderRuntime({ isWatched: true });
  const label = runtime?.starting ? 'Starting your co-founder…' : undefined;
  return <LoadingState label={label} className="flex-1" />;
}

const NoApp = () => (
  <EmptyState
    tone="plain"
    icon={MessagesSquare}
    title="Pick an app"
    description="Your co-founder answers from the figures of your apps."
    action={<AddAppButton />}
    className="m-auto"
  />
);

function RuntimeLink() {
  return (
    <CofounderLink
      href="/dashboard/co-founder/settings?tab=runtime"
      className={buttonVariants({ variant: 'outline', size: 'sm' })}
    >
      Choose where it runs
    </CofounderLink>
  );
}

type NextStepsProps = {
  followUp: FollowUp | null;
  reviews: Readonly<Record<string, Review>>;
  onReview: (followUp: FollowUp, actionId: string, review: Review) => void;
  onAccept: () => void;
};

/** What the answer proposes, each to decide on, or offers to do. */
function NextSteps({ followUp, reviews, onReview, onAccept }: NextStepsProps) {
  if (!followUp) return null;
  const { proposals, offersAction } = followUp;
  return (
    <>
      {proposals.length > 0 && (
        <ul
          aria-label="Proposed actions"
          className="divide-y divide-border rounded-panel border border-border bg-card"
        >
          {proposals.map((action) => (
            <ProposalRow
              key={action.id}
              action={action}
              review={reviews[action.id]}
              onReview={(review) => onReview(followUp, action.id, review)}
            />
          ))}
        </ul>
      )}
      {offersAction && (
        <Button variant="outline" size="sm" onClick={onAccept} className="justify-self-start">
          Do it
        </Button>
      )}
    </>
  );
}
