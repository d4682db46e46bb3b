import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { actionRoutes } from '#common/api/actions.ts';
import { apiQuery } from '#renderer/data/api/hooks.ts';
import { PendingActions, usePendingActions } from './pending-actions.tsx';

function Waiting() {
  const pending = usePendingActions({ limit: 5 });
  return pending.isEmpty ? 'Nothing' : <PendingActions {...pending} />;
}

test.each([
  { name: 'none', answer: async () => ({ actions: [] }), shown: /^Nothing$/ },
  {
    name: 'actions that can’t be read',
    answer: () => Promise.reject(new Error('The database is closed.')),
    shown: /role="alert".*what waits for you\. The database is closed\..*Try again/,
  },
])('$name', async ({ answer, shown }) => {
  const client = new QueryClient({ defaultOptions: { queries: { retryOnMount: false } } });
  const filter = { status: 'proposed', limit: 5 } as const;
  const { queryKey } = apiQuery(actionRoutes.listActions, filter);
  await client.prefetchQuery({ queryKey, queryFn: answer });
  const markup = renderToStaticMarkup(
    <QueryClientProvider client={client}>
      <Waiting />
    </QueryClientProvider>,
  );
  client.clear();
  expect(markup.replaceAll(/<!-- -->/g, '')).toMatch(shown);
});
