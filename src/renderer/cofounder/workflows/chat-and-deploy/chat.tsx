import { ArrowUp } from 'lucide-react';
import { type KeyboardEvent, useState } from 'react';
import { useUnsaved } from '#renderer/data/unsaved.ts';
import { Button, Textarea } from '#renderer/ui/controls.tsx';
import { useWorkflowStore } from '../store.ts';
import { interpretPrompt, SUGGESTIONS } from './prompts.ts';

type Message = { id: string; role: 'user' | 'assistant'; text: string };

const INTRO: Message = {
  id: 'intro',
  role: 'assistant',
  text: 'Describe a playbook in plain language. I’ll drop an MCP tool on the canvas — you can wire args in the Editor.',
};

/** Makes a block of each wish. */
export function WorkflowChat() {
  const [messages, setMessages] = useState([INTRO]);
  const [input, setInput] = useUnsaved('workflow chat', '');
  const apply = (wish: string) => {
    const prompt = wish.trim();
    if (!prompt) return;
    const reply = addBlockFor(prompt);
    setMessages([...messages, messageOf('user', prompt), messageOf('assistant', reply)]);
    setInput('');
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    apply(input);
  };
  return (
    <div className="flex h-full flex-col">
      <div className="grid min-h-0 flex-1 content-start gap-3 overflow-y-auto p-4">
        {messages.map(({ id, role, text }) => (
          <p
            key={id}
            className={
              role === 'user'
                ? 'ml-8 justify-self-end rounded-panel bg-muted px-3 py-2 text-foreground'
                : 'text-muted'
            }
          >
            {text}
          </p>
        ))}
        <div className="grid justify-items-start gap-1.5">
          {SUGGESTIONS.map((suggestion) => (
            <Button key={suggestion} variant="outline" size="xs" onClick={() => apply(suggestion)}>
              {suggestion}
            </Button>
          ))}
        </div>
      </div>
      <form
        className="relative border-t border-border p-3"
        onSubmit={(event) => {
          event.preventDefault();
          apply(input);
        }}
      >
        <Textarea
          aria-label="Describe a step"
          placeholder="Create a support agent that answers customer questions"
          className="min-h-18 resize-none pr-10"
          value={input}
          onChange={(event) => setInput(event.target.value)}
          onKeyDown={onKeyDown}
        />
        <Button
          type="submit"
          variant="soft"
          size="icon-sm"
          aria-label="Send"
          className="absolute right-5 bottom-5"
        >
          <ArrowUp aria-hidden />
        </Button>
      </form>
    </div>
  );
}

const messageOf = (role: Message['role'], text: string): Message => ({
  id: crypto.randomUUID(),
  role,
  text,
});

function addBlockFor(prompt: string): string {
  const { addBlock, updateNodeData } = useWorkflowStore.getState();
  const { kind, toolName, argsJson, reply } = interpretPrompt(prompt);
  const id = addBlock(kind, { x: 460, y: 210 });
  if (kind === 'mcp') updateNodeData(id, { toolName, argsJson, serverLabel: 'Orvanta' });
  return reply;
}
