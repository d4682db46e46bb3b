import { ArrowLeft, Search } from 'lucide-react';
import { useRef, useState } from 'react';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { ErrorBoundary } from '#renderer/ui/error-boundary.tsx';
import { DashboardPageContent, DashboardPageHeader } from '#renderer/ui/layout/page.tsx';
import { Eyebrow } from '#renderer/ui/layout/panel.tsx';
import { SIDEBAR_ROW } from '#renderer/ui/layout/sidebar-row.ts';
import { useEscape } from '#renderer/ui/layout/use-escape.ts';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { ErrorState, LoadingState } from '#renderer/ui/states.tsx';
import {
  isSettingsMatch,
  type SettingsItem,
  type SettingsWindow,
  settingsGroups,
  settingsNavItems,
} from './sections.tsx';

const TYPED_IN = 'textarea, input:not([type=checkbox], [type=radio], [type=search])';

/** Takes the whole window: the sections at the left, the chosen one at the right. */
export function SettingsScreen({ shell }: { shell: SettingsWindow }) {
  const { overview, overviewError, settingsSection, openSettings, closeSettings } = shell;
  /** The section where something was typed and not saved yet. */
  const written = useRef<string | null>(null);
  const [isAsking, setIsAsking] = useState(false);
  // Other screens may name a section that this version doesn't have.
  const offered = settingsNavItems();
  const current = offered.find(({ id }) => id === settingsSection) ?? offered[0];
  useEscape(() => {
    if (current && written.current === current.id) setIsAsking(true);
    else closeSettings();
  });
  return (
    <div className="flex h-full">
      <SettingsNav shell={shell} current={current} onSelect={({ id }) => openSettings(id)} />
      <div className="flex min-w-0 flex-1 flex-col">
        <DashboardPageHeader title={current?.label ?? 'Settings'} />
        <main
          key={current?.id}
          className="min-h-0 flex-1 overflow-y-auto"
          onInput={({ target }) => {
            if ((target as Element).matches(TYPED_IN)) written.current = current?.id ?? null;
          }}
          onSubmit={() => {
            written.current = null;
          }}
        >
          <DashboardPageContent maxWidth="3xl" className="mx-0 gap-8">
            <ErrorBoundary>
              {overview && current?.panel({ shell, overview })}
              {!overview && !overviewError && <LoadingState size="page" />}
              {!overview && overviewError && (
                <ErrorState error={overviewError} onRetry={shell.refresh} />
              )}
            </ErrorBoundary>
          </DashboardPageContent>
        </main>
        <ConfirmDialog
          title="Discard what you have written?"
          confirmLabel="Discard"
          cancelLabel="Keep writing"
          isOpen={isAsking}
          onClose={() => setIsAsking(false)}
          run={closeSettings}
        />
      </div>
    </div>
  );
}

type SettingsNavProps = {
  shell: SettingsWindow;
  current: SettingsItem | undefined;
  onSelect: (item: SettingsItem) => void;
};

function SettingsNav({ shell, current, onSelect }: SettingsNavProps) {
  const [search, setSearch] = useState('');
  const { overview } = shell;
  const found = settingsNavItems().filter((item) => isSettingsMatch(item, search));
  const groups = settingsGroups
    .map(({ heading, items }) => ({
      heading,
      items: items.filter((item) => found.includes(item)),
    }))
    .filter(({ items }) => items.length > 0);
  return (
    <aside
      aria-label="Settings"
      className="flex w-60 shrink-0 flex-col border-r border-border bg-card"
    >
      <div className="grid gap-2 px-2.5 pt-3.5 pb-2">
        <Button
          variant="ghost"
          size="sm"
          onClick={shell.closeSettings}
          className="justify-self-start"
        >
          <ArrowLeft aria-hidden />
          Back
        </Button>
        <div className="relative">
          <Search
            aria-hidden
            className="pointer-events-none absolute top-2.25 left-2.5 size-3.5 text-muted"
          />
          <Input
            type="search"
            aria-label="Search settings"
            placeholder="Search settings…"
            value={search}
            onChange={(event) => setSearch(event.target.value)}
            className="pl-8"
          />
        </div>
      </div>
      <nav aria-label="Sections" className="grid min-h-0 content-start gap-4 overflow-y-auto p-2.5">
        {groups.map(({ heading, items }) => (
          <section key={heading} aria-label={heading} className="grid gap-0.5">
            <Eyebrow className="px-2 pb-1">{heading}</Eyebrow>
            {items.map((item) => (
              <button
                key={item.id}
                type="button"
                aria-current={item === current ? 'page' : undefined}
                onClick={() => onSelect(item)}
                className={SIDEBAR_ROW}
              >
                <item.icon aria-hidden className="size-4 shrink-0" />
                <span title={item.label} className="min-w-0 flex-1 truncate">
                  {item.label}
                </span>
                {overview && item.mark?.({ shell, overview })}
              </button>
            ))}
          </section>
        ))}
        {groups.length === 0 && <p className="px-2 text-muted">No matching settings.</p>}
      </nav>
    </aside>
  );
}
