import { MAX_SCRIPT_CHARS } from '#common/media-models/costs.ts';
import type { Shot } from '#common/studio-graph.ts';
import { cx } from '#renderer/ui/cx.ts';
import { TextAreaField } from '#renderer/ui/field.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import { editNode } from '../editor-store/store.ts';
import { CardText, ChoiceField } from '../fields.tsx';
import type { TextRole } from '../node-data.ts';
import { type NodeCardProps, StudioNodeShell } from '../node-shell/shell.tsx';
import type { NodeSettingsProps } from '../node-view.ts';
import { ShotFields } from './shot-fields.tsx';

const TEXT_ROLES: Readonly<
  Record<TextRole, { title: string; placeholder: string; purpose: string }>
> = {
  script: {
    title: 'Script',
    placeholder: 'Okay, I didn’t expect this to work…',
    purpose: 'What the creator says out loud.',
  },
  scene: {
    title: 'Scene',
    placeholder: 'At their desk, turning to the camera…',
    purpose: 'Where they are, the light, and the one thing they do.',
  },
  prompt: {
    title: 'Prompt',
    placeholder: 'Warm, upbeat, a little nostalgic…',
    purpose: 'Free direction, such as the mood of a track.',
  },
};

const ROLE_OPTIONS = (['script', 'scene', 'prompt'] as const).map((value) => ({
  value,
  label: TEXT_ROLES[value].title,
}));

const shotSummary = ({ wardrobe, location, action, productPlacement, motionBeats }: Shot) =>
  [
    action,
    location?.room,
    location?.light,
    wardrobe,
    productPlacement?.visible && 'App in frame',
    motionBeats?.length && `${motionBeats.length} motion beats`,
  ].filter((part) => typeof part === 'string' && part !== '') as string[];

export function TextNode({ id, data, selected }: NodeCardProps<'text'>) {
  const { role = 'script', text = '', shot } = data;
  const parts = role === 'scene' && shot ? shotSummary(shot) : [];
  const isTooLong = role === 'script' && text.length > MAX_SCRIPT_CHARS;
  return (
    <StudioNodeShell kind="text" {...{ id, data, selected }}>
      <div className="grid grid-cols-1 gap-2 p-3">
        <CardText
          aria-label={TEXT_ROLES[role].title}
          className="h-20"
          placeholder={TEXT_ROLES[role].placeholder}
          value={text}
          onChange={(event) => editNode(id, { text: event.target.value })}
        />
        {parts.length > 0 && (
          <ul aria-label="Shot" className="flex max-h-11 flex-wrap gap-1 overflow-hidden">
            {parts.map((part) => (
              <li key={part} className="max-w-full">
                <Badge variant="muted" size="sm" title={part} className="max-w-full truncate">
                  {part}
                </Badge>
              </li>
            ))}
          </ul>
        )}
        <p
          className={cx(
            'text-right text-caption tabular-nums',
            isTooLong ? 'text-warning' : 'text-muted',
          )}
        >
          {role === 'script' ? `${text.length}/${MAX_SCRIPT_CHARS}` : `${text.length} chars`}
        </p>
      </div>
    </StudioNodeShell>
  );
}

export function TextSettings({ id, data, update }: NodeSettingsProps<'text'>) {
  const { role = 'script', text = '', shot } = data;
  return (
    <>
      <ChoiceField
        label="Used as"
        hint={TEXT_ROLES[role].purpose}
        options={ROLE_OPTIONS}
        value={role}
        onChange={(next) => update({ role: next })}
      />
      <TextAreaField
        label="Text"
        className="min-h-32"
        placeholder={TEXT_ROLES[role].placeholder}
        value={text}
        onChange={(next) => update({ text: next })}
      />
      {role === 'scene' && (
        <ShotFields key={id} shot={shot ?? {}} onChange={(next) => update({ shot: next })} />
      )}
    </>
  );
}
