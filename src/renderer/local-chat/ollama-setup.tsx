import { useIsMutating, useMutation, useQueryClient } from '@tanstack/react-query';
import { Download, ExternalLink, SquareTerminal } from 'lucide-react';
import type { LocalLlmStatus } from '#bridge/local-chat.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { runInNewTab } from '#renderer/terminal/store.ts';
import { Button } from '#renderer/ui/controls.tsx';
import type { Icon } from '#renderer/ui/icon.ts';
import { getErrorMessage } from '#renderer/ui/states.tsx';
import { wait } from '#renderer/ui/wait.ts';
import { statusQuery } from './chats.ts';
import { NOT_INSTALLED, useConversation } from './conversation.ts';

/** Small enough for most machines, and it reasons. */
const DEFAULT_OLLAMA_MODEL = 'qwen3:4b';

const DOWNLOAD_PAGE = 'https://ollama.com/download';

const LOOK_AGAIN_MS = 1000;
const START_MS = 30_000;
const PULL_MS = 15 * 60_000;

/** As it is typed into a shell. */
function ollamaCommand({ executablePath }: Pick<LocalLlmStatus, 'executablePath'>): string {
  const file = executablePath ?? 'ollama';
  return /[\s']/.test(file) ? `'${file.replaceAll("'", "'\\''")}'` : file;
}

type Step = {
  key: string;
  /** Why it can't be done now. */
  refuse: (status: LocalLlmStatus) => string | null;
  isDone: (status: LocalLlmStatus) => boolean;
  tab: string;
  /** Follows the name of the program. */
  command: string;
  waitMs: number;
  late: string;
};

const START: Step = {
  key: 'start',
  refuse: ({ installed }) => (installed ? null : NOT_INSTALLED),
  isDone: ({ running }) => running,
  tab: 'ollama',
  command: 'serve',
  waitMs: START_MS,
  late: 'Ollama start command is running in Terminal. Refresh models when it is ready.',
};

const PULL: Step = {
  key: 'pull',
  refuse: ({ running }) => (running ? null : 'Start Ollama before pulling a model.'),
  isDone: ({ models }) => models.some(({ name }) => name === DEFAULT_OLLAMA_MODEL),
  tab: 'ollama pull',
  command: `pull ${DEFAULT_OLLAMA_MODEL}`,
  waitMs: PULL_MS,
  late: `${DEFAULT_OLLAMA_MODEL} is still installing in Terminal. Refresh models when it finishes.`,
};

/** Known to every place that shows the button, also after a visit to another screen. */
function useStep(step: Step) {
  const queryClient = useQueryClient();
  const mutationKey = ['local-chat', step.key];
  const isRunning = useIsMutating({ mutationKey }) > 0;
  const say = (error: string | null) => useConversation.setState({ error });
  const { mutate } = useMutation({
    mutationKey,
    mutationFn: async () => {
      say(null);
      const look = () => queryClient.fetchQuery(statusQuery);
      let status = await look();
      const refusal = step.refuse(status);
      if (refusal) return say(refusal);
      if (step.isDone(status)) return;
      runInNewTab(step.tab, `${ollamaCommand(status)} ${step.command}`);
      for (const start = Date.now(); Date.now() - start < step.waitMs; status = await look()) {
        if (step.isDone(status)) return;
        await wait(LOOK_AGAIN_MS);
      }
      say(step.late);
    },
    onError: (error) => say(getErrorMessage(error)),
  });
  return { isRunning, run: () => !isRunning && mutate() };
}

export const isReady = ({ running, models }: LocalLlmStatus) => running && models.length > 0;

/** The one thing that is missing before a chat; nothing when all is there. */
export function OllamaSetup({ status }: { status: LocalLlmStatus }) {
  if (isReady(status)) return null;
  if (!status.installed) {
    return (
      <Button
        variant="outline"
        size="sm"
        onClick={() => desktop().openExternal(DOWNLOAD_PAGE).catch(console.warn)}
      >
        <ExternalLink aria-hidden />
        Install Ollama
      </Button>
    );
  }
  return status.running ? (
    <StepButton step={PULL} icon={Download} label={`Pull ${DEFAULT_OLLAMA_MODEL}`} />
  ) : (
    <StepButton step={START} icon={SquareTerminal} label="Start Ollama" />
  );
}

function StepButton({ step, icon: Mark, label }: { step: Step; icon: Icon; label: string }) {
  const { isRunning, run } = useStep(step);
  return (
    <Button variant="outline" size="sm" isBusy={isRunning} onClick={run}>
      <Mark aria-hidden />
      {label}
    </Button>
  );
}
