import { Input } from '#renderer/ui/controls.tsx';
import { TextAreaField, TextField } from '#renderer/ui/field.tsx';
import { editNode } from '../editor-store/store.ts';
import { CardText } from '../fields.tsx';
import { type NodeCardProps, StudioNodeShell } from '../node-shell/shell.tsx';
import type { NodeSettingsProps } from '../node-view.ts';

/** An empty line keeps its place: its shot has no caption. */
const toLines = (text: string): string[] => text.split('\n');
const fromLines = (lines: readonly string[] = []): string => lines.join('\n');

const LINES_PLACEHOLDER = 'One line per shot\nopen the app\nwatch what happens';

export function CaptionsNode({ id, data, selected }: NodeCardProps<'captions'>) {
  return (
    <StudioNodeShell kind="captions" {...{ id, data, selected }}>
      <div className="grid grid-cols-1 gap-2 p-3">
        <Input
          aria-label="Hook"
          className="nodrag text-label"
          placeholder="Hook — POV: you finally…"
          value={data.hook ?? ''}
          onChange={(event) => editNode(id, { hook: event.target.value })}
        />
        <CardText
          aria-label="Shot lines"
          className="h-20"
          placeholder={LINES_PLACEHOLDER}
          value={fromLines(data.lines)}
          onChange={(event) => editNode(id, { lines: toLines(event.target.value) })}
        />
        <Input
          aria-label="CTA"
          className="nodrag text-label"
          placeholder="CTA — Free on the App Store"
          value={data.cta ?? ''}
          onChange={(event) => editNode(id, { cta: event.target.value })}
        />
      </div>
    </StudioNodeShell>
  );
}

export const CaptionsSettings = ({ data, update }: NodeSettingsProps<'captions'>) => (
  <>
    <TextField
      label="Hook"
      hint="On top for the first two seconds. Lowercase, casual, like a real post."
      value={data.hook}
      onChange={(text) => update({ hook: text })}
    />
    <TextAreaField
      label="Shot lines"
      hint="Line 1 goes on shot 1, line 2 on shot 2… Leave a line empty for no caption. Spoken shots get word-by-word captions instead."
      className="min-h-28"
      value={fromLines(data.lines)}
      onChange={(text) => update({ lines: toLines(text) })}
    />
    <TextField
      label="CTA"
      hint="On the end card, under the app icon and name."
      value={data.cta}
      onChange={(text) => update({ cta: text })}
    />
  </>
);
