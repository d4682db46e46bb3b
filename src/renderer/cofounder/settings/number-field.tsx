import type { ComponentProps, ReactNode } from 'react';
import { TextField } from '#renderer/ui/field.tsx';
import { toNum } from './typed-number.ts';

type NumberFieldProps = Pick<ComponentProps<'input'>, 'placeholder'> & {
  label: string;
  hint?: ReactNode;
  /** As the owner types it; `toNum` reads it. */
  text: string;
  onChange: (text: string) => void;
};

export function NumberField({ label, hint, text, onChange, placeholder }: NumberFieldProps) {
  return (
    <TextField
      label={label}
      hint={hint}
      inputMode="decimal"
      placeholder={placeholder}
      aria-invalid={toNum(text) === undefined}
      value={text}
      onChange={onChange}
    />
  );
}
