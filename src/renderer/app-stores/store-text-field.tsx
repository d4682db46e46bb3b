/** A text of a store page, beside its limit and marked where it differs from the live one. */

import { useId } from 'react';
import { Input, Textarea } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { charProgress, fieldsDiffer } from './app-versions-store.ts';

type StoreTextFieldProps = {
  label: string;
  limit: number;
  value: string;
  /** Null where nobody knows the live text. */
  production: string | null;
  /** Without it the text can only be read. */
  onChange?: (value: string) => void;
  rows?: number;
  /** Ends the typing in a field of one line. */
  maxLength?: number;
  placeholder?: string;
  readOnly: boolean;
};

export function StoreTextField({
  label,
  limit,
  value,
  production,
  onChange,
  rows = 1,
  maxLength,
  placeholder,
  readOnly,
}: StoreTextFieldProps) {
  const id = useId();
  const isChanged = Boolean(production) && fieldsDiffer(value, production);
  const control = {
    id,
    value,
    placeholder,
    className: cx('font-mono text-label', isChanged && 'border-warning/60'),
    title: isChanged ? 'Differs from the live text' : undefined,
  };
  return (
    <div className="grid gap-1">
      <div className="flex items-baseline justify-between">
        <label htmlFor={onChange && id} className="text-label text-muted">
          {label}
        </label>
        {!readOnly && <Counter value={value} limit={limit} />}
      </div>
      {!onChange && <ReadOnlyText value={value} isChanged={isChanged} />}
      {onChange &&
        (rows > 1 ? (
          <Textarea rows={rows} onChange={(event) => onChange(event.target.value)} {...control} />
        ) : (
          <Input
            maxLength={maxLength}
            onChange={(event) => onChange(event.target.value)}
            {...control}
          />
        ))}
      {!readOnly && <LengthBar value={value} limit={limit} />}
    </div>
  );
}

type ReadOnlyTextProps = {
  value: string;
  isChanged: boolean;
  /** Stands in the place of a text that is missing. */
  missing?: string;
};

export const ReadOnlyText = ({ value, isChanged, missing = 'empty' }: ReadOnlyTextProps) => (
  <p
    className={cx(
      'rounded-control border border-border px-2.5 py-1.5 font-mono text-label wrap-anywhere whitespace-pre-wrap',
      isChanged && 'border-warning/60 bg-warning/5',
    )}
  >
    {value || <em className="text-faint">{missing}</em>}
  </p>
);

type LengthProps = { value: string; limit: number };

function Counter({ value, limit }: LengthProps) {
  const { len, overLimit } = charProgress(value, limit);
  return (
    <span
      className={cx(
        'font-mono text-caption tabular-nums',
        overLimit ? 'font-bold text-destructive' : 'text-muted',
      )}
    >
      {len}/{limit}
    </span>
  );
}

/** Full is good here: a store field that is used well is nearly used up. */
function LengthBar({ value, limit }: LengthProps) {
  const { pct, overLimit } = charProgress(value, limit);
  const tone = overLimit
    ? 'bg-destructive'
    : pct > 80
      ? 'bg-success'
      : pct > 50
        ? 'bg-warning'
        : 'bg-faint';
  return (
    <span aria-hidden className="h-0.5 overflow-hidden rounded-full bg-muted">
      <span className={cx('block h-full', tone)} style={{ width: `${Math.min(pct, 100)}%` }} />
    </span>
  );
}
