import { MessagesSquare } from 'lucide-react';
import type { LocalLlmStatus } from '#bridge/local-chat.ts';
import { useKeptChoice } from '#renderer/data/kept-choice.ts';
import { THIS_MACHINE } from '#renderer/data/machine.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { ConversationScroller } from '#renderer/ui/chat/conversation-scroller.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, LoadingState } from '#renderer/ui/states.tsx';
import { useLocalChatMessages, useLocalChatThreads, useLocalLlmStatus } from './chats.ts';
import { Composer } from './composer.tsx';
import { type Attachment, sendMessage, shownMessages, useConversation } from './conversation.ts';
import { MessageRow } from './message-row.tsx';
import { isReady, OllamaSetup } from './ollama-setup.tsx';

type LocalChatViewProps = {
  /** Null for a new chat. */
  threadId: string | null;
  apps: readonly UserApp[];
};

export function LocalChatView({ threadId, apps }: LocalChatViewProps) {
  const { turn, error, chosen } = useConversation();
  const messages = useLocalChatMessages(threadId);
  const threads = useLocalChatThreads();
  const thread = threads.data?.find(({ id }) => id === threadId);
  const status = useLocalLlmStatus();
  const [pickedModel, setPickedModel] = useKeptChoice<string | null>('local-chat:model', null);
  const model = modelFor(status.data, [pickedModel, thread?.model]);
  usePageHeaderExtension({
    onRefresh: async () => {
      await status.refetch();
    },
    refreshTitle: 'Refresh models',
    refreshing: status.isFetching,
  });
  const ofThread = thread?.appContext ? { app: thread.appContext } : null;
  const attachment = chosen?.threadId === threadId ? chosen.attachment : ofThread;
  const attach = (next: Attachment | null) =>
    useConversation.setState({ chosen: { threadId, attachment: next } });
  const send = () => {
    if (model) void sendMessage({ threadId, model, attachment });
  };
  const shown = shownMessages(messages.data ?? [], turn, threadId);
  return (
    <div className="flex h-full flex-col">
      <ConversationScroller
        entries={shown}
        keyOf={({ id }) => id}
        textOf={({ content }) => content}
        state={`${threadId} ${shown.length}`}
        beginning={
          <QueryView
            query={messages}
            loading={<LoadingState className="flex-1" />}
            failure="This chat did not load"
            className="m-auto"
          >
            {() => <BeforeTheFirstQuestion status={status.data} />}
          </QueryView>
        }
      >
        {(message) => <MessageRow message={message} />}
      </ConversationScroller>
      <div className="mx-auto grid w-full max-w-3xl gap-3 px-6 pb-6">
        <Failure error={error} />
        <Composer
          apps={apps}
          attachment={attachment}
          onAttach={attach}
          models={status.data?.models ?? []}
          model={model}
          onModelChange={setPickedModel}
          onSend={send}
          setup={shown.length > 0 && status.data && <OllamaSetup status={status.data} />}
        />
      </div>
    </div>
  );
}

/** The first choice that is there, else any model. */
function modelFor(
  status: LocalLlmStatus | undefined,
  choices: readonly (string | null | undefined)[],
): string | null {
  const names = (status?.models ?? []).map(({ name }) => name);
  return choices.find((choice) => choice && names.includes(choice)) ?? names[0] ?? null;
}

function BeforeTheFirstQuestion({ status }: { status: LocalLlmStatus | undefined }) {
  if (!status) return <LoadingState className="flex-1" />;
  return (
    <EmptyState
      tone="plain"
      icon={MessagesSquare}
      title={isReady(status) ? `Ask a model on ${THIS_MACHINE}` : 'Chat without the cloud'}
      description={
        isReady(status)
          ? 'Attach an app with @ to ask about its figures. Nothing leaves it.'
          : `Ollama runs language models on ${THIS_MACHINE}: what you ask and your data stay here.`
      }
      action={!isReady(status) && <OllamaSetup status={status} />}
      className="m-auto"
    />
  );
}
