import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test, vi } from 'vitest';
import type { AiVisibilitySettings } from '#common/ai-visibility.ts';
import { intentsQuery, settingsQuery } from '../data/queries.ts';
import { AppVisibility } from './app-visibility.tsx';

const busy = () => Promise.reject(new Error('The database is busy.'));
const setUp = { lastBootstrapAt: '2026-12-30T00:00:00Z', models: [] };

test.each([
  {
    name: 'intents that can’t be read are no endless loading',
    settings: setUp,
    reads: [busy],
    shown: /Couldn&#x27;t load AI visibility.*The database is busy\..*Try again/,
  },
  {
    name: 'a failure leaves what was read before',
    settings: null,
    reads: [async () => [], busy],
    shown: /Set up AI visibility/,
  },
])('$name', async ({ settings, reads, shown }) => {
  vi.stubGlobal('window', { orvantaDesktop: { hostedService: { isLocal: true } } });
  const client = new QueryClient({ defaultOptions: { queries: { retryOnMount: false } } });
  client.setQueryData(settingsQuery('7', 'us').queryKey, {
    settings: settings as AiVisibilitySettings | null,
  });
  const { queryKey } = intentsQuery('7', 'us', 'chatgpt');
  for (const queryFn of reads) await client.prefetchQuery({ queryKey, queryFn });
  const markup = renderToStaticMarkup(
    <QueryClientProvider client={client}>
      <AppVisibility
        appId="7"
        appName="Tidewatch"
        ownerTrackId={null}
        country="us"
        onOpenConnections={() => undefined}
        onOpenModels={() => undefined}
      />
    </QueryClientProvider>,
  );
  client.clear();
  expect(markup).toMatch(shown);
});
