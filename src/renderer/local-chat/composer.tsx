import { ArrowUp, AtSign, Database, X } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useRef, useState } from 'react';
import type { LocalLlmModel } from '#bridge/local-chat.ts';
import { AppOptionLabel, PlatformBadge } from '#renderer/data/app-labels.tsx';
import { THIS_MACHINE } from '#renderer/data/machine.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import {
  PromptInput,
  PromptInputAction,
  PromptInputTextarea,
} from '#renderer/ui/chat/prompt-input.tsx';
import {
  Button,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '#renderer/ui/controls.tsx';
import {
  type AttachmentOption,
  attachmentOf,
  attachmentOptions,
  matchingOptions,
  mentionAt,
  type TypedText,
  withMentionTrigger,
  withoutMention,
} from './attachments.ts';
import { type Attachment, changeInput, useConversation } from './conversation.ts';
import { LocalLlmModelLabel } from './model-label.tsx';

type ComposerProps = {
  apps: readonly UserApp[];
  attachment: Attachment | null;
  onAttach: (attachment: Attachment | null) => void;
  /** To choose from. */
  models: readonly LocalLlmModel[];
  model: string | null;
  onModelChange: (model: string) => void;
  onSend: () => void;
  /** What is missing before a question can be sent. */
  setup: ReactNode;
};

export function Composer(props: ComposerProps) {
  const { apps, attachment, onAttach, models, model, onModelChange, onSend, setup } = props;
  const { input, isSending } = useConversation();
  const textarea = useRef<HTMLTextAreaElement>(null);
  const [caret, setCaret] = useState(0);
  const mention = mentionAt(input, caret);
  const offered = mention ? matchingOptions(attachmentOptions(apps), mention) : [];

  function write({ text, caret: place }: TypedText): void {
    changeInput(text);
    setCaret(place);
    requestAnimationFrame(() => {
      textarea.current?.focus();
      textarea.current?.setSelectionRange(place, place);
    });
  }
  function attach(option: AttachmentOption): void {
    onAttach(attachmentOf(option));
    if (mention) write(withoutMention(input, mention));
  }
  function mentionApp(): void {
    const { selectionStart = 0, selectionEnd = 0 } = textarea.current ?? {};
    const typed = withMentionTrigger(input, selectionStart, selectionEnd);
    if (typed) write(typed);
  }
  function pressKey(event: KeyboardEvent): void {
    const [first] = offered;
    if (event.key !== 'Enter' || !first) return;
    event.preventDefault();
    attach(first);
  }
  return (
    <div className="relative">
      {offered.length > 0 && <Offers options={offered} onChoose={attach} />}
      <PromptInput
        value={input}
        onValueChange={changeInput}
        onSubmit={onSend}
        isLoading={isSending}
        maxHeight={160}
        inputRef={textarea}
      >
        <PromptInputTextarea
          aria-label="Message"
          placeholder={`Ask a model on ${THIS_MACHINE}. @ attaches local data.`}
          onKeyDown={pressKey}
          onSelect={(event) => setCaret(event.currentTarget.selectionStart)}
        />
        <div className="flex items-center gap-2">
          <PromptInputAction tooltip="Attach local data">
            <Button
              variant="ghost"
              size="icon-sm"
              aria-label="Attach local data"
              onClick={mentionApp}
            >
              <AtSign aria-hidden />
            </Button>
          </PromptInputAction>
          {attachment && (
            <AttachmentBadge attachment={attachment} onDetach={() => onAttach(null)} />
          )}
          <span className="ml-auto" />
          {models.length > 0 && (
            <ModelPicker models={models} value={model} onChange={onModelChange} />
          )}
          {setup}
          <PromptInputAction tooltip="Send">
            <Button
              size="icon-sm"
              aria-label="Send"
              disabled={!model || !input.trim()}
              isBusy={isSending}
              onClick={onSend}
            >
              <ArrowUp aria-hidden />
            </Button>
          </PromptInputAction>
        </div>
      </PromptInput>
    </div>
  );
}

type OffersProps = {
  options: readonly AttachmentOption[];
  onChoose: (option: AttachmentOption) => void;
};

/** Enter takes the first. */
function Offers({ options, onChoose }: OffersProps) {
  return (
    <ul
      aria-label="Local data to attach"
      className="ui-popover absolute bottom-full left-0 z-20 mb-2 max-h-64 w-72 overflow-y-auto p-1"
    >
      {options.map((option, index) => (
        <li key={option.value}>
          <button
            type="button"
            data-highlighted={index === 0 ? '' : undefined}
            onClick={() => onChoose(option)}
            className="ui-menu-item w-full hover:bg-border"
          >
            {option.app ? <AppOptionLabel app={option.app} /> : <AllDataLabel />}
          </button>
        </li>
      ))}
    </ul>
  );
}

const AllDataLabel = () => (
  <>
    <Database aria-hidden />
    All local data
  </>
);

function AttachmentBadge({
  attachment: { app },
  onDetach,
}: {
  attachment: Attachment;
  onDetach: () => void;
}) {
  return (
    <span className="flex h-7 min-w-0 items-center gap-1.5 rounded-control bg-muted pr-0.5 pl-2 text-label [&>svg]:size-3.5">
      {app ? (
        <>
          <span title={app.appName} className="max-w-40 truncate">
            {app.appName}
          </span>
          <PlatformBadge platform={app.platform} />
        </>
      ) : (
        <AllDataLabel />
      )}
      <Button
        variant="ghost"
        size="icon-xs"
        aria-label="Detach local data"
        title="Detach local data"
        onClick={(event) => {
          event.stopPropagation();
          onDetach();
        }}
      >
        <X aria-hidden />
      </Button>
    </span>
  );
}

type ModelPickerProps = {
  models: readonly LocalLlmModel[];
  value: string | null;
  onChange: (model: string) => void;
};

function ModelPicker({ models, value, onChange }: ModelPickerProps) {
  return (
    <Select value={value} onValueChange={onChange}>
      <SelectTrigger size="sm" aria-label="Model" className="w-auto max-w-52">
        <SelectValue placeholder="Choose a model">
          {(model) => <LocalLlmModelLabel model={model} />}
        </SelectValue>
      </SelectTrigger>
      <SelectContent>
        {models.map(({ name }) => (
          <SelectItem key={name} value={name}>
            <LocalLlmModelLabel model={name} />
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  );
}
