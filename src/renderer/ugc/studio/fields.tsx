/** The controls of the inspector, and what the cards share with them. */

import { type ComponentProps, type ReactNode, useId } from 'react';
import { DEFAULT_VOICE, ELEVENLABS_VOICES } from '#common/media-models/voices.ts';
import { Choice, type Option } from '#renderer/ui/choice.tsx';
import { Label, Switch, Textarea } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Slider } from '#renderer/ui/slider.tsx';

type RowFieldProps = {
  label: string;
  hint?: ReactNode;
  children: (described: { id: string; 'aria-describedby'?: string }) => ReactNode;
};

/** A short control at the right of its label. */
export function RowField({ label, hint, children }: RowFieldProps) {
  const id = useId();
  const hintId = `${id}-hint`;
  return (
    <div className="grid grid-cols-1 gap-1.5">
      <div className="flex min-h-8 items-center gap-3">
        <Label htmlFor={id} className="w-24 shrink-0">
          {label}
        </Label>
        <div className="flex min-w-0 flex-1 items-center gap-3">
          {children({ id, 'aria-describedby': hint ? hintId : undefined })}
        </div>
      </div>
      {hint && (
        <p id={hintId} className="text-label text-muted">
          {hint}
        </p>
      )}
    </div>
  );
}

type ChoiceFieldProps<Value extends string> = {
  label: string;
  hint?: ReactNode;
  options: readonly Option<Value>[];
  value: Value;
  onChange: (value: Value) => void;
};

export const ChoiceField = <Value extends string>({
  label,
  hint,
  ...choice
}: ChoiceFieldProps<Value>) => (
  <RowField label={label} hint={hint}>
    {(described) => <Choice {...described} {...choice} className="w-full" />}
  </RowField>
);

type SliderFieldProps = {
  label: string;
  value: number;
  onChange: (value: number) => void;
  min: number;
  max: number;
  step: number;
  format: (value: number) => string;
};

export const SliderField = ({ label, value, onChange, format, ...range }: SliderFieldProps) => (
  <RowField label={label}>
    {() => (
      <>
        <Slider
          aria-label={label}
          value={[value]}
          onValueChange={([next = value]) => onChange(next)}
          {...range}
        />
        <output className="w-10 shrink-0 text-right text-label tabular-nums">
          {format(value)}
        </output>
      </>
    )}
  </RowField>
);

type ToggleRowProps = { label: string; checked: boolean; onChange: (checked: boolean) => void };

export function ToggleRow({ label, checked, onChange }: ToggleRowProps) {
  const id = useId();
  return (
    <div className="flex min-h-8 items-center justify-between gap-3">
      <Label htmlFor={id}>{label}</Label>
      <Switch id={id} size="sm" checked={checked} onCheckedChange={onChange} />
    </div>
  );
}

/** On a card: it neither moves the node nor lets the wheel through to the canvas. */
export const CardText = ({ className, ...rest }: ComponentProps<typeof Textarea>) => (
  <Textarea className={cx('nodrag nowheel resize-none text-label', className)} {...rest} />
);

/** A voice of the user's own has no label here. */
export const voiceLabel = (id: string): string =>
  ELEVENLABS_VOICES.find((voice) => voice.id === id)?.label ?? 'A voice of your own';

const VOICES: readonly Option<string>[] = ELEVENLABS_VOICES.map(({ id, label }) => ({
  value: id,
  label,
}));

type VoicePickerProps = {
  value: string | undefined;
  onChange: (voiceId: string) => void;
  hint: string;
};

export const VoicePicker = ({ value, ...rest }: VoicePickerProps) => (
  <ChoiceField label="Fallback voice" options={VOICES} value={value ?? DEFAULT_VOICE} {...rest} />
);
