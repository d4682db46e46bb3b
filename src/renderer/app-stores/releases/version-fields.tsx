/** The store texts of one version, beside their limits and what differs from the live ones. */

import { Badge } from '#renderer/ui/states.tsx';
import type { VersionFieldDef } from '../app-versions-store.ts';
import { StoreTextField } from '../store-text-field.tsx';

export type VersionFieldProps = VersionFieldDef & {
  value: string;
  /** Null where nobody knows the live text. */
  production: string | null;
  /** Without it the text can only be read. */
  onChange?: (value: string) => void;
  rows?: number;
};

type VersionFieldsPaneProps = {
  label: string;
  versionNumber: number;
  statusLabel: string;
  fields: readonly VersionFieldProps[];
  readOnly: boolean;
};

export function VersionFieldsPane({
  label,
  versionNumber,
  statusLabel,
  fields,
  readOnly,
}: VersionFieldsPaneProps) {
  return (
    <section className="grid gap-3">
      <header className="flex items-center gap-2">
        <span className="text-muted">{label}:</span>
        <strong className="font-semibold">v{versionNumber}</strong>
        <Badge variant="outline" size="sm">
          {statusLabel}
        </Badge>
      </header>
      {fields.map(({ field, ...text }) => (
        <StoreTextField key={field} readOnly={readOnly} {...text} />
      ))}
    </section>
  );
}
