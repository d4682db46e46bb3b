/** Every service that the co-founder can be connected with. */

import { ChevronRight, Search, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import type { IntegrationRow } from '#common/api/integrations.ts';
import { INTEGRATIONS, type Integration, type IntegrationCategory } from '#common/integrations.ts';
import { providerLabel } from '#common/providers.ts';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { DashboardPageContent, PageMeta } from '#renderer/ui/layout/page.tsx';
import { panelVariants, SectionTitle } from '#renderer/ui/layout/panel.tsx';
import { useLoadError } from '#renderer/ui/query-view.tsx';
import { EmptyState, FeedbackBanner, Skeleton } from '#renderer/ui/states.tsx';
import { ConnectionHealthPanel } from '../../actions/connection-health-panel.tsx';
import {
  CofounderLink,
  cofounderPath,
  useCofounderBreadcrumb,
  useCofounderNav,
} from '../../navigation.tsx';
import { useCofounderIntegrations } from '../client.ts';
import { ProviderLogo } from './logos.tsx';

const CATEGORIES: readonly { id: IntegrationCategory; title: string }[] = [
  { id: 'essentials', title: 'Essentials' },
  { id: 'data-sources', title: 'Data & automation' },
  { id: 'coding-agents', title: 'Coding agents' },
];

export function CofounderIntegrationsPage() {
  useCofounderBreadcrumb([{ label: 'Integrations' }]);
  const { openLink } = useCofounderNav();
  return (
    <DashboardPageContent maxWidth="5xl" className="grid content-start gap-6">
      <ConnectionHealthPanel />
      <IntegrationsGrid />
      <PageMeta>
        Keys are tried before they are saved, kept sealed, and never shown again. Accounts of stores
        and ad networks lie in the{' '}
        <button
          type="button"
          onClick={() => openLink?.({ kind: 'connections' })}
          className="text-info hover:underline"
        >
          settings
        </button>
        .
      </PageMeta>
    </DashboardPageContent>
  );
}

function IntegrationsGrid() {
  const { query, rows, byProvider } = useCofounderIntegrations();
  const loadError = useLoadError(query);
  const [search, setSearch] = useState('');
  const words = search.trim().toLowerCase();
  const found = INTEGRATIONS.filter(({ id, blurb }) =>
    [id, providerLabel(id), blurb].some((text) => text.toLowerCase().includes(words)),
  );
  const isConnected = ({ id }: Integration) => byProvider.get(id)?.enabled === true;
  const sections = [
    { title: 'Connected', integrations: found.filter(isConnected) },
    ...CATEGORIES.map(({ id, title }) => ({
      title,
      integrations: found.filter((one) => one.category === id && !isConnected(one)),
    })),
  ].filter(({ integrations }) => integrations.length > 0);

  return (
    <>
      <div className="relative max-w-80">
        <Search
          aria-hidden
          className="pointer-events-none absolute top-2 left-2.5 size-4 text-muted"
        />
        <Input
          type="search"
          aria-label="Search integrations"
          placeholder="Search integrations"
          value={search}
          onChange={(event) => setSearch(event.target.value)}
          className="pl-8"
        />
      </div>
      {loadError && (
        <FeedbackBanner tone="warning">
          <div className="flex items-center justify-between gap-4">
            <span>
              Couldn't load integrations: <code className="text-label">{loadError.message}</code>
            </span>
            <Button
              variant="outline"
              size="sm"
              isBusy={query.isFetching}
              onClick={() => query.refetch()}
            >
              Retry
            </Button>
          </div>
        </FeedbackBanner>
      )}
      {!rows && !loadError ? (
        <Placeholders />
      ) : sections.length > 0 ? (
        sections.map((section) => (
          <CategorySection key={section.title} {...section} rows={byProvider} />
        ))
      ) : (
        <EmptyState
          tone="dashed"
          dense
          title="No integrations match your search"
          action={
            <Button variant="outline" size="sm" onClick={() => setSearch('')}>
              Clear search
            </Button>
          }
        />
      )}
    </>
  );
}

const GRID = 'grid grid-cols-1 gap-2 sm:grid-cols-2';

const Placeholders = () => (
  <div className={GRID}>
    {INTEGRATIONS.slice(0, 6).map(({ id }) => (
      <Skeleton key={id} className="h-15" />
    ))}
  </div>
);

type CategorySectionProps = {
  title: string;
  integrations: readonly Integration[];
  rows: ReadonlyMap<string, IntegrationRow>;
};

function CategorySection({ title, integrations, rows }: CategorySectionProps) {
  return (
    <section aria-label={title} className="grid gap-3">
      <SectionTitle>{title}</SectionTitle>
      <ul className={GRID}>
        {integrations.map((integration) => (
          <li key={integration.id} className="grid">
            <ProviderRow integration={integration} row={rows.get(integration.id)} />
          </li>
        ))}
      </ul>
    </section>
  );
}

type ProviderRowProps = { integration: Integration; row: IntegrationRow | undefined };

function ProviderRow({ integration: { id, blurb }, row }: ProviderRowProps) {
  return (
    <CofounderLink
      href={cofounderPath({ section: 'integration-detail', provider: id })}
      className={cx(
        panelVariants({ tone: 'default', padding: 'none' }),
        'flex min-w-0 items-center gap-3 p-3 transition-colors hover:border-strong',
      )}
    >
      <ProviderLogo provider={id} />
      <span className="grid min-w-0 flex-1">
        <span className="flex items-center gap-2 font-medium">
          {providerLabel(id)}
          {row?.last_error ? (
            <TriangleAlert aria-label="Failed" className="size-3.5 text-warning" />
          ) : (
            row?.enabled && (
              <span
                role="img"
                aria-label="Connected"
                title="Connected"
                className="size-1.5 rounded-full bg-success"
              />
            )
          )}
        </span>
        <span title={blurb} className="truncate text-label text-muted">
          {blurb}
        </span>
      </span>
      <ChevronRight aria-hidden className="size-4 shrink-0 text-muted" />
    </CofounderLink>
  );
}
