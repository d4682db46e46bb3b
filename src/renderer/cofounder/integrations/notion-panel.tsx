import { RefreshCw } from 'lucide-react';
import { useState } from 'react';
import type { IntegrationRow } from '#common/api/integrations.ts';
import {
  Button,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { DashboardPanel, DashboardPanelBody } from '#renderer/ui/layout/panel.tsx';
import { FeedbackBanner } from '#renderer/ui/states.tsx';
import { useNotionDatabases, useSaveIntegration } from './client.ts';
import { textOf } from './connect-form.tsx';

/** Notion writes its ids with dashes or without. */
const plainId = (id: string) => id.replaceAll('-', '').toLowerCase();

export function NotionDatabasePanel({ row }: { row: IntegrationRow }) {
  const { data, error, isLoading, isFetching, refetch } = useNotionDatabases();
  const { mutate, isPending, error: refusal } = useSaveIntegration();
  const [chosen, setChosen] = useState<string | null>(null);
  const saved = plainId(textOf(row.config.databaseId));
  const shared = (data?.databases ?? []).map(({ id, databaseId, title }) => ({
    id: plainId(id),
    databaseId: plainId(databaseId ?? ''),
    title,
  }));
  const current =
    shared.find(({ id }) => id === saved) ?? shared.find(({ databaseId }) => databaseId === saved);
  const stored = saved && (current?.id ?? saved);
  const databases =
    stored && data && !current
      ? [{ id: stored, title: 'Current database (not shared)' }, ...shared]
      : shared;
  const value = chosen ?? stored;
  const isChanged = value !== '' && value !== stored;
  const save = () =>
    mutate(
      { provider: 'notion', integrationConfig: { databaseId: value } },
      { onSuccess: () => setChosen(null) },
    );
  return (
    <DashboardPanel
      title="Target database"
      description="Approved Notion actions create a page in this database."
      className="bg-card"
    >
      <DashboardPanelBody className="grid gap-4">
        {!stored && (
          <FeedbackBanner tone="warning">
            No database selected — Notion actions can't run until you pick one.
          </FeedbackBanner>
        )}
        {error && <FeedbackBanner tone="warning">{error.message}</FeedbackBanner>}
        {data && shared.length === 0 && (
          <p className="text-muted">
            No databases are shared with the Orvanta integration yet. In Notion, open the database,
            choose ••• → Connections → Orvanta, then refresh this list.
          </p>
        )}
        <div className="flex gap-3">
          <Select value={value} onValueChange={setChosen} disabled={isLoading || isPending}>
            <SelectTrigger aria-label="Target database" className="min-w-0 flex-1">
              <SelectValue placeholder={isLoading ? 'Loading databases…' : 'Pick a database'}>
                {databases.find(({ id }) => id === value)?.title}
              </SelectValue>
            </SelectTrigger>
            <SelectContent>
              {databases.map(({ id, title }) => (
                <SelectItem key={id} value={id}>
                  {title}
                </SelectItem>
              ))}
            </SelectContent>
          </Select>
          <Button variant="outline" isBusy={isFetching} onClick={() => void refetch()}>
            <RefreshCw aria-hidden />
            Refresh
          </Button>
          <Button disabled={!isChanged} isBusy={isPending} onClick={save}>
            Save
          </Button>
        </div>
        <Failure error={refusal} />
      </DashboardPanelBody>
    </DashboardPanel>
  );
}
