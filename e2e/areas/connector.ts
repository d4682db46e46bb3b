/*
 * Calls the local connector from browser pages of different origins and checks what each may read.
 * `connector` is read once before the tests for its address, while `status` asks anew wherever
 * pairing may have changed something. A page from a known origin must pair with a code and use the
 * token it gets; pages from elsewhere get no data. The last test follows the configuration that
 * the coding agents need, to the page and to the clipboard.
 */
import { beforeAll, expect, test } from 'vitest';
import type { ConnectorStatus } from '#bridge/connector.ts';
import { running } from '../outside.ts';

let connector: ConnectorStatus;

beforeAll(async () => {
  connector = await status();
});

/**
 * Asks each time, so the pairing code and the paired state are current.
 */
const status = async () => (await running.instance.call('getDesktopOverview')).connector;

type Request = { method?: string; headers?: Record<string, string>; body?: string };

/** Opens a page that claims to come from the origin, and lets it call the connector. */
async function pageOf(origin: string) {
  // A context of its own keeps storage and permissions apart from the app's page.
  const context = await running.instance.page.context().browser()?.newContext();
  if (!context) throw new Error('no browser');
  // Without this grant the browser itself could stop a call to this machine, and the result would
  // say nothing about the connector.
  await context.grantPermissions(['local-network-access'], { origin });
  // Requests under the origin are answered here, so the real site isn't contacted, yet the browser
  // treats the page as belonging to it.
  await context.route(`${origin}/**`, (route) =>
    route.fulfill({ contentType: 'text/html', body: '<h1>A page</h1>' }),
  );
  const page = await context.newPage();
  await page.goto(`${origin}/`);
  return {
    ask: (address: string, request: Request = {}) =>
      page.evaluate(
        async ([url, init]) => {
          // The fetch runs inside the page, so the browser's cross-origin rules apply. A rejected
          // one comes back as a string such as "TypeError: Failed to fetch", which tells it from a
          // reply with a status.
          const reply = await fetch(url, init).catch((error) => String(error));
          return typeof reply === 'string'
            ? reply
            : { status: reply.status, body: await reply.json() };
        },
        [address, request] as const,
      ),
    close: () => context.close(),
  };
}

test.each(['http://localhost:3000', 'https://app.orvanta.com'])(
  'the web app at %s pairs and reads',
  async (origin) => {
    const { ask, close } = await pageOf(origin);
    // The 401 can be read by the page: the origin is admitted, and only the pairing is wanting.
    expect(await ask(`${connector.url}/v1/connect/metrics`)).toMatchObject({
      status: 401,
      body: { error: { code: 'PAIRING_REQUIRED' } },
    });
    const { pairingCode } = await status();
    const paired = await ask(`${connector.url}/v1/pair`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ code: pairingCode }),
    });
    // `ask` may return a string, so `Object` loosens the type to reach the body. A failed fetch
    // would throw here.
    const { token } = Object(paired).body.data;
    const headers = { authorization: `Bearer ${token}` };
    expect(await ask(`${connector.url}/v1/connect/metrics`, { headers })).toMatchObject({
      status: 200,
      body: { data: { apps: [] } },
    });
    expect((await status()).paired).toBe(true);
    await close();
  },
);

test('a page from elsewhere reads nothing, under no name of this machine', async () => {
  const { ask, close } = await pageOf('https://evil.example');
  const port = connector.port;
  const addresses = [`http://127.0.0.1:${port}`, `http://localhost:${port}`];
  for (const address of addresses) {
    // The browser withholds the reply from a page of this origin, under either name of the
    // loopback address.
    expect(await ask(`${address}/health`)).toContain('Failed to fetch');
  }
  await close();

  // A name that leads here makes the connector the page's own origin: only the host tells.
  const context = await running.instance.page.context().browser()?.newContext();
  const page = await context?.newPage();
  // A navigation isn't subject to the cross-origin rules that stopped the fetches above, so the
  // connector has to refuse by itself, with 421 for a misdirected request.
  const reply = await page?.goto(`http://evil.localhost:${port}/health`);
  expect(reply?.status()).toBe(421);
  await context?.close();
});

test('the coding agents’ configuration reaches the clipboard whole and the page masked', async () => {
  const { page, call } = running.instance;
  const { origin } = new URL(page.url());
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'], { origin });
  const key = 'orv_live_0123456789abcdefghij';
  const setup = await call('copyMcpConfig', key);
  expect(setup).toMatchObject({ connectorUrl: connector.url, connectorPaired: true });
  // The page gets an account of the setup without either secret; the clipboard checked below holds
  // both.
  expect(JSON.stringify(setup)).not.toMatch(/orv_local_|orv_live_/);
  const read = () => page.evaluate(() => navigator.clipboard.readText());
  await expect.poll(read).toContain(key);
  expect(JSON.parse(await read()).mcpServers.orvanta.env).toMatchObject({
    ORVANTA_CONNECTOR_URL: connector.url,
    ORVANTA_CONNECTOR_TOKEN: expect.stringMatching(/^orv_local_/),
  });
});
