import { ArrowUp } from 'lucide-react';
import type { RefObject } from 'react';
import {
  PromptInput,
  PromptInputAction,
  PromptInputActions,
  PromptInputTextarea,
} from '#renderer/ui/chat/prompt-input.tsx';
import { Button } from '#renderer/ui/controls.tsx';
import { Spinner } from '#renderer/ui/states.tsx';
import { changeConversation, useConversation } from './conversation-store.ts';

type ComposerProps = {
  hasApp: boolean;
  onSend: (question: string) => void;
  inputRef: RefObject<HTMLTextAreaElement | null>;
};

export function Composer({ hasApp, onSend, inputRef }: ComposerProps) {
  const { input, isAsking } = useConversation();
  return (
    <PromptInput
      value={input}
      onValueChange={(text) => changeConversation(() => ({ input: text }))}
      onSubmit={() => onSend(input)}
      isLoading={isAsking}
      disabled={!hasApp}
      maxHeight={160}
      inputRef={inputRef}
    >
      <div className="flex items-end gap-2">
        <PromptInputTextarea
          aria-label="Question"
          placeholder={hasApp ? 'Ask your co-founder…' : 'Pick an app first'}
        />
        <PromptInputActions>
          <PromptInputAction tooltip="Send">
            <Button
              type="button"
              size="icon"
              aria-label="Send"
              disabled={!hasApp || isAsking || !input.trim()}
              onClick={() => onSend(input)}
            >
              {isAsking ? <Spinner /> : <ArrowUp aria-hidden />}
            </Button>
          </PromptInputAction>
        </PromptInputActions>
      </div>
    </PromptInput>
  );
}
