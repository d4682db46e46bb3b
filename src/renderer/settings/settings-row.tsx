import type { ReactNode } from 'react';

type SettingsRowProps = { label: ReactNode; hint?: string; children: ReactNode };

/** Stands among others of its kind in `ui-settings-rows`; the hint keeps to one line. */
export function SettingsRow({ label, hint, children }: SettingsRowProps) {
  return (
    <div className="flex items-center justify-between gap-6">
      <div className="min-w-0">
        <div className="font-medium">{label}</div>
        {hint && (
          <div title={hint} className="truncate text-label text-muted">
            {hint}
          </div>
        )}
      </div>
      <div className="shrink-0">{children}</div>
    </div>
  );
}
