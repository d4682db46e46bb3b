import type { ReactNode } from 'react';
import { SettingsRow as Row } from '#renderer/ui/settings-page.tsx';

type SettingsRowProps = { label: ReactNode; hint?: string; children: ReactNode };

/** A row whose hint, such as a path, keeps to one line. */
export function SettingsRow({ label, hint, children }: SettingsRowProps) {
  return (
    <Row
      label={label}
      hint={
        hint && (
          <span title={hint} className="block truncate">
            {hint}
          </span>
        )
      }
    >
      {children}
    </Row>
  );
}
