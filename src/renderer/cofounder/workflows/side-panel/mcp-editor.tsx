import { useQuery } from '@tanstack/react-query';
import { useEffect, useMemo, useRef, useState } from 'react';
import type { BlockData, WorkflowTool } from '#common/workflow-graph.ts';
import { Input, Switch } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Field, TextAreaField, TextField } from '#renderer/ui/field.tsx';
import { fetchWorkflowTools } from '../steps.ts';
import { FALLBACK_TOOLS, toolsMatching } from './tools.ts';

type McpEditorProps = Required<
  Pick<BlockData, 'toolName' | 'serverLabel' | 'argsJson' | 'onError'>
> & {
  onChange: (changes: Partial<BlockData>) => void;
};

export function McpEditor({ toolName, serverLabel, argsJson, onError, onChange }: McpEditorProps) {
  return (
    <div className="grid gap-3">
      <TextField
        label="Server"
        value={serverLabel}
        onChange={(text) => onChange({ serverLabel: text })}
      />
      <ToolPicker toolName={toolName} onPick={(name) => onChange({ toolName: name })} />
      <TextAreaField
        label="Arguments"
        hint="JSON object. Use {{inputName}} for Start values."
        spellCheck={false}
        className="min-h-28 font-mono text-label"
        value={argsJson}
        onChange={(text) => onChange({ argsJson: text })}
      />
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the switch is one. */}
      <label className="flex items-center justify-between">
        On error, continue
        <Switch
          size="sm"
          checked={onError}
          onCheckedChange={(checked) => onChange({ onError: checked })}
        />
      </label>
    </div>
  );
}

function useWorkflowTools(): readonly WorkflowTool[] {
  const { data = [] } = useQuery({
    queryKey: ['workflow-tools'],
    queryFn: fetchWorkflowTools,
    retry: false,
  });
  return data.length > 0 ? data : FALLBACK_TOOLS;
}

type ToolPickerProps = { toolName: string; onPick: (name: string) => void };

/** What is typed only searches; the tool changes when one is picked. */
function ToolPicker({ toolName, onPick }: ToolPickerProps) {
  const tools = useWorkflowTools();
  const [search, setSearch] = useState<string | null>(null);
  const found = useMemo(() => toolsMatching(tools, search ?? ''), [tools, search]);
  const box = useRef<HTMLDivElement>(null);
  const isOpen = search !== null;
  const close = () => setSearch(null);

  useEffect(() => {
    if (!isOpen) return undefined;
    const onPress = ({ target }: PointerEvent) => {
      if (!box.current?.contains(target as Node)) setSearch(null);
    };
    window.addEventListener('pointerdown', onPress);
    return () => window.removeEventListener('pointerdown', onPress);
  }, [isOpen]);

  return (
    <Field label="Tool">
      {(described) => (
        <div ref={box} className="relative">
          <Input
            {...described}
            role="combobox"
            aria-expanded={isOpen}
            aria-controls={`${described.id}-tools`}
            autoComplete="off"
            spellCheck={false}
            placeholder="asc_list_apps"
            className="font-mono text-label"
            value={search ?? toolName}
            onFocus={() => setSearch('')}
            onChange={(event) => setSearch(event.target.value)}
            onKeyDown={(event) => {
              if (event.key === 'Escape') close();
            }}
          />
          {isOpen && (
            <div
              id={`${described.id}-tools`}
              role="listbox"
              aria-label="Tools"
              className="ui-menu absolute inset-x-0 top-full z-10 mt-1 max-h-40 overflow-y-auto"
            >
              {found.length === 0 && <p className="px-2 py-1.5 text-muted">No tools match</p>}
              {found.map(({ name, description }) => (
                <button
                  key={name}
                  type="button"
                  role="option"
                  aria-selected={name === toolName}
                  // The focus stays in the box.
                  onPointerDown={(event) => event.preventDefault()}
                  onMouseDown={(event) => event.preventDefault()}
                  onClick={() => {
                    onPick(name);
                    close();
                  }}
                  className={cx(
                    'grid w-full rounded-control px-2 py-1 text-left hover:bg-muted',
                    name === toolName && 'bg-selected',
                  )}
                >
                  <span className="truncate font-mono text-label">{name}</span>
                  {description && (
                    <span className="truncate text-caption text-muted">{description}</span>
                  )}
                </button>
              ))}
            </div>
          )}
        </div>
      )}
    </Field>
  );
}
