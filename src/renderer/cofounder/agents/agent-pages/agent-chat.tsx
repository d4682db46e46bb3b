import { useRef, useState } from 'react';
import { AppPicker } from '#renderer/data/app-labels.tsx';
import { useSession } from '#renderer/data/session.ts';
import { useUnsaved } from '#renderer/data/unsaved.ts';
import { useProductApps } from '#renderer/data/user-apps.ts';
import { ConversationScroller } from '#renderer/ui/chat/conversation-scroller.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { EmptyState, getErrorMessage } from '#renderer/ui/states.tsx';
import { useChosenApp } from '../../chosen-app.ts';
import { needsModelKey, useAskCofounder } from '../../data/chat.ts';
import { QuestionBox } from '../../overview/composer.tsx';
import { seenTurnId, type Turn } from '../../overview/conversation.ts';
import { TurnBlock, textOfTurn } from '../../overview/turn-block.tsx';
import { SpecialistAgentAvatar } from '../agent-avatar.tsx';
import { findAgent } from '../agent-catalog.tsx';

/** Its turns are gone when the page is left; the co-founder's own chat keeps them. */
export function AgentChat({ agentId }: { agentId: string }) {
  const agent = findAgent(agentId);
  const { userId } = useSession();
  const apps = useProductApps(userId).data ?? [];
  const [appId, setAppId] = useChosenApp(apps);
  usePageHeaderExtension({
    extraActions: <AppPicker apps={apps} value={appId} onChange={setAppId} />,
  });
  const [turns, setTurns] = useState<readonly Turn[]>([]);
  const [input, setInput] = useUnsaved(`agent ${agentId}`, '');
  const box = useRef<HTMLTextAreaElement>(null);
  const { mutateAsync: ask, isPending } = useAskCofounder();

  async function send(text: string) {
    const question = text.trim();
    if (!question || !appId || isPending) return;
    const turn: Turn = {
      id: `local-${Date.now()}`,
      question,
      answer: null,
      createdAt: new Date().toISOString(),
      pending: true,
    };
    const finish = (outcome: Partial<Turn>) =>
      setTurns((now) =>
        now.map((one) => (one.id === turn.id ? { ...one, pending: false, ...outcome } : one)),
      );
    setInput('');
    setTurns((now) => [...now, turn]);
    try {
      const asked = { appId, question, seenTurnId: seenTurnId(turns), specialistId: agentId };
      const { answer, threadId } = await ask(asked);
      finish({ answer, ...(threadId ? { id: threadId } : { isUnsaved: true }) });
    } catch (error) {
      finish({ error: getErrorMessage(error) ?? 'Ask failed', needsKey: needsModelKey(error) });
    }
  }
  const takeBack = ({ id }: Turn) => setTurns((now) => now.filter((turn) => turn.id !== id));

  return (
    <section aria-label="Chat" className="ui-fill flex-1">
      <ConversationScroller
        entries={turns}
        keyOf={({ id }) => id}
        textOf={textOfTurn}
        state={`${turns.length} ${isPending}`}
        beginning={
          <EmptyState
            tone="plain"
            leading={<SpecialistAgentAvatar agentId={agentId} src={agent?.profileImageUrl} />}
            title={agent?.title ?? agentId}
            description={agent?.summary}
            footer={agent && `Makes: ${agent.outcomes.join(', ')}`}
            className="m-auto"
          />
        }
      >
        {(turn) => (
          <TurnBlock
            turn={turn}
            canRetry={!isPending}
            onRetry={() => {
              takeBack(turn);
              void send(turn.question);
            }}
            onEdit={() => {
              takeBack(turn);
              setInput(turn.question);
              box.current?.focus();
            }}
          />
        )}
      </ConversationScroller>
      <div className="mx-auto w-full max-w-3xl px-6 pb-6">
        <QuestionBox
          placeholder={`Ask the ${agent?.title ?? agentId}…`}
          value={input}
          onChange={setInput}
          isAsking={isPending}
          hasApp={appId !== null}
          onSend={(question) => void send(question)}
          inputRef={box}
        />
      </div>
    </section>
  );
}
