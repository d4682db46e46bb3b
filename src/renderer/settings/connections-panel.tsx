import { ChevronDown, ChevronRight, KeyRound } from 'lucide-react';
import { type ReactNode, useMemo, useState } from 'react';
import type { LocalConnection } from '#bridge/connections.ts';
import type { DesktopOverview, SyncRun } from '#bridge/sync.ts';
import { providerLabel, type SyncTarget } from '#common/providers.ts';
import {
  Apple,
  AppStore,
  GooglePlay,
  Meta,
  RevenueCat,
  TikTok,
} from '#renderer/ui/brand-marks.tsx';
import { panelVariants } from '#renderer/ui/layout/panel.tsx';
import {
  type ConnectionState,
  connectionNote,
  connectionState,
  listedConnections,
} from './connections/connection-list.ts';
import { CredentialSettings } from './connections/credential-form.tsx';
import { CREDENTIAL_FORMS } from './connections/credential-forms.ts';
import { FirstSync, firstSyncOf } from './connections/first-sync.tsx';
import { KeyInCloud } from './connections/key-in-cloud.tsx';
import { sectionOfProvider } from './connections/provider-section.ts';
import { DataForSeoKeySection } from './dataforseo-key.tsx';
import { RevenueCatKeysSection } from './revenuecat-keys.tsx';

type ConnectionsPanelProps = {
  overview: DesktopOverview;
  /** The provider that somebody came for. */
  firstOpen: string | null;
  /** Waited for after every change. */
  onSaved: () => Promise<void>;
  /** For accounts that another section keeps. */
  onOpenSection: (section: string) => void;
  onSync: (target: SyncTarget) => Promise<SyncRun>;
  onOpenFigures: (datasetId: string) => void;
};

/** A list of providers, each of which opens to its form. */
export function ConnectionsPanel({
  overview,
  firstOpen,
  onSaved,
  onOpenSection,
  onSync,
  onOpenFigures,
}: ConnectionsPanelProps) {
  const [selected, setSelected] = useState(firstOpen);
  const connections = useMemo(
    () => listedConnections(overview.connections),
    [overview.connections],
  );
  return (
    <ul className={`${panelVariants({ padding: 'none' })} divide-y divide-border`}>
      {connections.map((connection) => {
        const { provider } = connection;
        const isOpen = provider === selected;
        const section = sectionOfProvider(provider);
        const leadsElsewhere = section !== 'connections';
        const toggle = () => setSelected(isOpen ? null : provider);
        const state = connectionState(connection, overview.syncRuns);
        const form = formOf(provider, {
          onSaved,
          // A refusal shows where the progress would.
          onConnected: () => {
            const first = firstSyncOf(provider, overview.syncRuns);
            if (first) onSync(first).catch(console.warn);
          },
        });
        return (
          <ConnectionRow
            key={provider}
            connection={connection}
            state={state}
            isOpen={isOpen}
            leadsElsewhere={leadsElsewhere}
            hasForm={form !== null}
            onClick={leadsElsewhere ? () => onOpenSection(section) : toggle}
          >
            {form}
            {form && <KeyInCloud provider={provider} isSaved={state !== 'not-connected'} />}
            {form && (state === 'connected' || state === 'refused') && (
              <FirstSync {...{ provider, onSync, onOpenFigures }} />
            )}
          </ConnectionRow>
        );
      })}
    </ul>
  );
}

type Changes = {
  onSaved: () => Promise<void>;
  /** A key was saved with all that it needs. */
  onConnected: () => void;
};

/** Null for a provider whose account is kept elsewhere. */
function formOf(provider: string, changes: Changes): ReactNode {
  // Who has several projects adds all their keys before the first sync.
  if (provider === 'revenuecat') return <RevenueCatKeysSection onSaved={changes.onSaved} />;
  if (provider === 'dataforseo') return <DataForSeoKeySection onSaved={changes.onSaved} />;
  const form = CREDENTIAL_FORMS[provider];
  return form ? <CredentialSettings provider={provider} form={form} {...changes} /> : null;
}

const STATES = {
  connected: { word: 'Connected', colour: 'text-success' },
  incomplete: { word: 'Incomplete', colour: 'text-warning' },
  refused: { word: 'Key refused', colour: 'text-destructive' },
  error: { word: 'Error', colour: 'text-destructive' },
  'not-connected': { word: 'Not connected', colour: 'text-muted' },
};

type ConnectionRowProps = {
  connection: LocalConnection;
  state: ConnectionState;
  isOpen: boolean;
  /** To the section that keeps the account. */
  leadsElsewhere: boolean;
  hasForm: boolean;
  onClick: () => void;
  children: ReactNode;
};

function ConnectionRow({
  connection,
  state,
  isOpen,
  leadsElsewhere,
  hasForm,
  onClick,
  children,
}: ConnectionRowProps) {
  const look = STATES[state];
  const note = connectionNote(connection);
  // A closed form keeps what was typed in it.
  const [wasOpened, setWasOpened] = useState(isOpen);
  if (isOpen && !wasOpened) setWasOpened(true);
  return (
    <li>
      <button
        type="button"
        aria-expanded={leadsElsewhere ? undefined : isOpen}
        disabled={!hasForm && !leadsElsewhere}
        onClick={onClick}
        className="flex min-h-14 w-full items-center gap-3 px-4 py-2 text-left transition-colors -outline-offset-2 not-disabled:hover:bg-muted/50 aria-expanded:bg-muted/50 in-[li:first-child]:rounded-t-panel in-[li:last-child]:not-aria-expanded:rounded-b-panel"
      >
        <ProviderLogo provider={connection.provider} className="size-5 shrink-0" />
        <span className="grid min-w-0 flex-1">
          <span className="truncate font-medium">{providerLabel(connection.provider)}</span>
          {note && (
            <span title={note} className="truncate text-label text-muted">
              {note}
            </span>
          )}
        </span>
        <span className={`shrink-0 text-label ${look.colour}`}>{look.word}</span>
        {leadsElsewhere && <ChevronRight aria-hidden className="size-4 shrink-0 text-muted" />}
        {hasForm && (
          <ChevronDown
            aria-hidden
            className={`size-4 shrink-0 text-muted transition-transform ${isOpen ? 'rotate-180' : ''}`}
          />
        )}
      </button>
      {wasOpened && (
        <div hidden={!isOpen} className="grid gap-4 border-t border-border p-4">
          {children}
        </div>
      )}
    </li>
  );
}

const LOGOS: Readonly<Record<string, typeof AppStore>> = {
  app_store_connect: AppStore,
  apple_search_ads: Apple,
  google_play: GooglePlay,
  revenuecat: RevenueCat,
  meta_ads: Meta,
  tiktok_ads: TikTok,
};

function ProviderLogo({ provider, className }: { provider: string; className: string }) {
  const Logo = LOGOS[provider];
  return Logo ? (
    <Logo className={className} />
  ) : (
    <KeyRound aria-hidden className={`${className} text-muted`} />
  );
}
