import { useState } from 'react';
import { TextAreaField } from '#renderer/ui/field.tsx';

type LinesFieldProps = {
  label: string;
  hint?: string;
  rows?: number;
  placeholder: string;
  value: readonly string[] | undefined;
  onChange: (lines: string[]) => void;
};

/** A list, one line each. The text stays as it is typed, unfinished lines too. */
export function LinesField({
  hint = 'One per line.',
  rows = 2,
  value = [],
  onChange,
  ...rest
}: LinesFieldProps) {
  const [text, setText] = useState(() => value.join('\n'));
  return (
    <TextAreaField
      {...rest}
      hint={hint}
      rows={rows}
      value={text}
      onChange={(next) => {
        setText(next);
        const lines = next.split('\n').map((line) => line.trim());
        onChange(lines.filter(Boolean));
      }}
    />
  );
}
