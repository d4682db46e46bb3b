import { ArrowUp } from 'lucide-react';
import type { RefObject } from 'react';
import {
  PromptInput,
  PromptInputAction,
  PromptInputActions,
  PromptInputTextarea,
} from '#renderer/ui/chat/prompt-input.tsx';
import { Button } from '#renderer/ui/controls.tsx';
import { changeConversation, useConversation } from './conversation-store.ts';

type ComposerProps = {
  hasApp: boolean;
  onSend: (question: string) => void;
  inputRef: RefObject<HTMLTextAreaElement | null>;
};

export function Composer(props: ComposerProps) {
  const { input, isAsking } = useConversation();
  return (
    <QuestionBox
      placeholder="Ask your co-founder…"
      value={input}
      onChange={(text) => changeConversation(() => ({ input: text }))}
      isAsking={isAsking}
      {...props}
    />
  );
}

type QuestionBoxProps = ComposerProps & {
  placeholder: string;
  value: string;
  onChange: (text: string) => void;
  isAsking: boolean;
};

export function QuestionBox({
  placeholder,
  value,
  onChange,
  isAsking,
  hasApp,
  onSend,
  inputRef,
}: QuestionBoxProps) {
  return (
    <PromptInput
      value={value}
      onValueChange={onChange}
      onSubmit={() => onSend(value)}
      isLoading={isAsking}
      disabled={!hasApp}
      maxHeight={160}
      inputRef={inputRef}
    >
      <div className="flex items-end gap-2">
        <PromptInputTextarea
          aria-label="Question"
          placeholder={hasApp ? placeholder : 'Pick an app first'}
        />
        <PromptInputActions>
          <PromptInputAction tooltip="Send">
            <Button
              size="icon"
              aria-label="Send"
              disabled={!hasApp || !value.trim()}
              isBusy={isAsking}
              onClick={() => onSend(value)}
            >
              <ArrowUp aria-hidden />
            </Button>
          </PromptInputAction>
        </PromptInputActions>
      </div>
    </PromptInput>
  );
}
