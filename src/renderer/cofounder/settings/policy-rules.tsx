/** The owner's rules over what the co-founder wants to do. The page around them saves them. */

import { Plus, X } from 'lucide-react';
import { useId, useState } from 'react';
import { AUTO_APPROVABLE } from '#common/auto-approval.ts';
import type { PolicyRule } from '#common/cofounder-preferences.ts';
import { Button, Checkbox, Input, SegmentedControl } from '#renderer/ui/controls.tsx';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import { EmptyState } from '#renderer/ui/states.tsx';

const EFFECTS: readonly { value: PolicyRule['effect']; label: string; title: string }[] = [
  { value: 'block', label: 'Block', title: 'It is dropped, and you never see it.' },
  {
    value: 'require_approval',
    label: 'Ask me',
    title: 'It waits for you, whatever the autopilot.',
  },
  {
    value: 'log',
    label: 'Log',
    title: 'Nothing changes, but the run notes that the rule applied.',
  },
];

const newRule = (): PolicyRule => ({
  id: crypto.randomUUID(),
  label: '',
  effect: 'require_approval',
  actionTypes: [],
  keywords: [],
  enabled: true,
});

type PolicyRulesEditorProps = {
  value: readonly PolicyRule[] | undefined;
  onChange: (rules: PolicyRule[]) => void;
};

export function PolicyRulesEditor({ value = [], onChange }: PolicyRulesEditorProps) {
  return (
    <div className="grid justify-items-start gap-3">
      {value.length === 0 && (
        <EmptyState
          tone="dashed"
          dense
          title="No rules yet"
          description="Add one to block, gate, or log specific agent actions."
          className="w-full"
        />
      )}
      {value.map((rule) => (
        <Rule
          key={rule.id}
          rule={rule}
          onChange={(change) =>
            onChange(value.map((one) => (one.id === rule.id ? { ...one, ...change } : one)))
          }
          onRemove={() => onChange(value.filter(({ id }) => id !== rule.id))}
        />
      ))}
      <Button variant="outline" onClick={() => onChange([...value, newRule()])}>
        <Plus aria-hidden />
        Add rule
      </Button>
    </div>
  );
}

type RuleProps = {
  rule: PolicyRule;
  onChange: (change: Partial<PolicyRule>) => void;
  onRemove: () => void;
};

function Rule({ rule, onChange, onRemove }: RuleProps) {
  const { label, effect, actionTypes, keywords, enabled } = rule;
  const id = useId();
  const toggle = (type: string) =>
    onChange({
      actionTypes: actionTypes.includes(type)
        ? actionTypes.filter((one) => one !== type)
        : [...actionTypes, type],
    });
  return (
    <Panel tone="default" padding="sm" className="grid w-full gap-3">
      <div className="flex items-center gap-3">
        <Input
          aria-label="Rule name"
          placeholder="Rule name (e.g. Never auto-reply to reviews)"
          value={label}
          onChange={({ target }) => onChange({ label: target.value })}
          className="flex-1"
        />
        <label htmlFor={`${id}-on`} className="flex items-center gap-2">
          <Checkbox
            id={`${id}-on`}
            checked={enabled}
            onCheckedChange={(isOn) => onChange({ enabled: isOn })}
          />
          On
        </label>
        <Button variant="ghost" size="icon-sm" aria-label="Remove rule" onClick={onRemove}>
          <X aria-hidden />
        </Button>
      </div>
      <SegmentedControl
        aria-label="What happens"
        value={effect}
        onValueChange={(next) => onChange({ effect: next })}
        options={EFFECTS}
        className="justify-self-start"
      />
      <fieldset className="grid gap-2">
        <legend className="mb-2 text-caption text-muted">
          Applies to {actionTypes.length === 0 && '· all action types'}
        </legend>
        <div className="flex flex-wrap gap-1.5">
          {AUTO_APPROVABLE.map(({ type, label: name }) => {
            const isChosen = actionTypes.includes(type);
            return (
              <Button
                key={type}
                variant={isChosen ? 'soft' : 'outline'}
                size="xs"
                aria-pressed={isChosen}
                onClick={() => toggle(type)}
                className="rounded-full"
              >
                {name}
              </Button>
            );
          })}
        </div>
      </fieldset>
      <div className="grid gap-2">
        <label htmlFor={`${id}-words`} className="text-caption text-muted">
          Keywords (optional, comma-separated — matched in the action text)
        </label>
        <KeywordsInput
          id={`${id}-words`}
          keywords={keywords}
          onChange={(words) => onChange({ keywords: words })}
        />
      </div>
    </Panel>
  );
}

const wordsIn = (text: string): string[] =>
  text
    .split(',')
    .map((word) => word.trim().toLowerCase())
    .filter(Boolean);

type KeywordsInputProps = {
  id: string;
  keywords: readonly string[];
  onChange: (keywords: string[]) => void;
};

/** Keeps what is typed, commas and all, as long as it means the same words. */
function KeywordsInput({ id, keywords, onChange }: KeywordsInputProps) {
  const stored = keywords.join(', ');
  const [typed, setTyped] = useState(stored);
  const isSame = wordsIn(typed).join(', ') === stored;
  return (
    <Input
      id={id}
      autoComplete="off"
      placeholder="e.g. price, paywall, refund"
      value={isSame ? typed : stored}
      onChange={({ target }) => {
        setTyped(target.value);
        onChange(wordsIn(target.value));
      }}
    />
  );
}
