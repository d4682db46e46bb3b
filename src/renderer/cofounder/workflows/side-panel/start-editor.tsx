import { Plus, X } from 'lucide-react';
import { useState } from 'react';
import type { StartInput } from '#common/workflow-graph.ts';
import { IconButton } from '#renderer/ui/canvas/icon-button.tsx';
import {
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Field, TextField } from '#renderer/ui/field.tsx';

type StartEditorProps = {
  nodeId: string;
  inputs: readonly StartInput[];
  onChange: (inputs: StartInput[]) => void;
};

export function StartEditor({ nodeId, inputs, onChange }: StartEditorProps) {
  const [activeId, setActiveId] = useState<string | null>(null);
  const active = inputs.find(({ id }) => id === activeId) ?? inputs[0];
  const add = () => {
    const id = crypto.randomUUID();
    const name = `input_${inputs.length + 1}`;
    onChange([...inputs, { id, name, type: 'string', description: '', value: '' }]);
    setActiveId(id);
  };
  const remove = (id: string) => {
    if (inputs.length > 1) onChange(inputs.filter((input) => input.id !== id));
  };
  return (
    <div className="grid gap-4">
      <section className="grid gap-1">
        <div className="flex items-center justify-between">
          <h3 className="text-label font-medium text-muted">Inputs</h3>
          <IconButton icon={Plus} label="Add input" onClick={add} />
        </div>
        <ul className="grid gap-0.5">
          {inputs.map((input) => (
            <InputRow
              key={input.id}
              input={input}
              isActive={input === active}
              onSelect={() => setActiveId(input.id)}
              onDelete={() => remove(input.id)}
            />
          ))}
        </ul>
      </section>
      {active && (
        <InputForm
          key={active.id}
          input={active}
          onChange={(changed) =>
            onChange(inputs.map((input) => (input === active ? changed : input)))
          }
        />
      )}
      <p className="text-label text-muted">
        Downstream MCP args can reference these as <Code>{'{{name}}'}</Code>. Node{' '}
        <Code>{nodeId}</Code> is the graph entry.
      </p>
    </div>
  );
}

const Code = ({ children }: { children: string }) => (
  <code className="text-foreground">{children}</code>
);

type InputRowProps = {
  input: StartInput;
  isActive: boolean;
  onSelect: () => void;
  onDelete: () => void;
};

const InputRow = ({ input: { name, type }, isActive, onSelect, onDelete }: InputRowProps) => (
  <li
    className={cx(
      'flex h-8 items-center gap-1 rounded-control pr-1 hover:bg-muted',
      isActive && 'bg-muted',
    )}
  >
    <button
      type="button"
      aria-current={isActive}
      onClick={onSelect}
      className="flex h-full min-w-0 flex-1 items-center gap-2 pl-2 text-left"
    >
      <span title={name} className="min-w-0 truncate font-mono text-label">
        {name}
      </span>
      <span className="rounded-full border border-border px-1.5 text-caption text-muted">
        {type}
      </span>
    </button>
    <IconButton icon={X} label={`Delete ${name}`} onClick={onDelete} />
  </li>
);

const TYPES: readonly { value: StartInput['type']; label: string }[] = [
  { value: 'string', label: 'String' },
  { value: 'number', label: 'Number' },
  { value: 'boolean', label: 'Boolean' },
];

type InputFormProps = { input: StartInput; onChange: (input: StartInput) => void };

function InputForm({ input, onChange }: InputFormProps) {
  const text = (label: string, member: 'name' | 'description' | 'value', placeholder?: string) => (
    <TextField
      label={label}
      placeholder={placeholder}
      value={input[member]}
      onChange={(text) => onChange({ ...input, [member]: text })}
    />
  );
  return (
    <div className="grid gap-3">
      {text('Name', 'name')}
      <Field label="Type">
        {(described) => (
          <Select
            value={input.type}
            onValueChange={(type) =>
              onChange({ ...input, type: (type || 'string') as StartInput['type'] })
            }
          >
            <SelectTrigger {...described} className="w-full">
              <SelectValue />
            </SelectTrigger>
            <SelectContent>
              {TYPES.map(({ value, label }) => (
                <SelectItem key={value} value={value}>
                  {label}
                </SelectItem>
              ))}
            </SelectContent>
          </Select>
        )}
      </Field>
      {text('Description', 'description', 'Describe this field')}
      {text('Value', 'value', 'Enter default value')}
    </div>
  );
}
