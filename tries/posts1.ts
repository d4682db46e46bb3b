import net from 'node:net';
import { mkdtempSync } from 'node:fs';
import { startInstance, type Instance } from '../e2e/harness.ts';
import { startOutsideServices } from '../demo/outside-services.ts';
import { createCompany } from '../demo/company.ts';
import { sleep, turn } from './common.ts';
let nextPort = 21880;
/** A line that can be cut. */
async function line(target: string) {
  const to = Number(new URL(target).port); const open = new Set<net.Socket>(); let port = nextPort++;
  const make = () => net.createServer((s) => { const t = net.connect(to, '127.0.0.1'); for (const one of [s, t]) { open.add(one); one.on('error', () => 0).on('close', () => open.delete(one)); } s.pipe(t).pipe(s); });
  let server = make(); const up = () => new Promise<void>((r) => { server = make(); server.listen(port, '127.0.0.1', () => { port = (server.address() as any).port; r(); }); });
  await up();
  return { address: `http://127.0.0.1:${port}`, up, down: async () => { server.close(); for (const s of open) s.destroy(); await sleep(50); } };
}
const outside = await startOutsideServices({ company: createCompany({ days: 10 }), customersPerProject: 5 });
const lx = await line(outside.x.address), ll = await line(outside.linkedIn.address);
outside.variables.ORVANTA_URL_X = lx.address; outside.variables.ORVANTA_URL_LINKEDIN = ll.address;
const folder = mkdtempSync('/tmp/h8-posts-');
let i: Instance = await startInstance({ outside, folder });
const log = (...a: unknown[]) => console.log(new Date().toISOString().slice(5, 19), ...a);
const api = async (method: string, path: string, body?: object): Promise<any> => {
  let r = await api1(method, path, body);
  for (let n = 0; r?.refused?.code === 'AUTH_REQUIRED' && n < 5; n += 1) { await i.page.reload(); await sleep(3000); r = await api1(method, path, body); }
  return r;
};
const api1 = async (method: string, path: string, body?: object): Promise<any> => {
  const r: any = await i.page.evaluate(async ([method, path, body]: any) => {
    const d = (window as any).orvantaDesktop; let token = '';
    const keys = (window as any).__k ?? ['sb-127-auth-token', 'sb-localhost-auth-token'];
    for (const k of keys) { const v = await d.authStorageGet(k); if (v) token = JSON.parse(v).access_token; }
    return d.callAuthenticatedApi({ method, path, body, accessToken: token, apiBase: 'api' });
  }, [method, path, body] as any);
  return r.ok ? (r.data?.data ?? r.data) : { refused: r.data?.error ?? r };
};
await sleep(3000);
let accounts = await api('GET', '/connect/social/accounts'); log('accounts', JSON.stringify(accounts).slice(0, 400));
if (accounts.refused) { await i.stop(); process.exit(1); }
const both = accounts.map((a: any) => a.id); const only = (p: string) => accounts.filter((a: any) => a.platform === p).map((a: any) => a.id);
const at = (hours: number) => new Date(Date.now() + hours * 3600e3).toISOString();
const plan = async (content: string, hours: number, ids = both) => { const p = await api('POST', '/social/posts', { intent: 'schedule', content, scheduled_for: at(hours), account_ids: ids, timezone: 'UTC' }); if (p.refused) log('REFUSED', content, JSON.stringify(p.refused)); return p.id; };
const say = async (id: string) => { const p = await api('GET', `/social/posts/${id}`); return p.refused ? JSON.stringify(p) : `${p.content.slice(0, 24)} | ${p.status} | ` + p.social_media_platform_posts.map((d: any) => `${d.platform}:${d.status}${d.error ? ` "${d.error}"` : ''}`).join(' , '); };
const arrived = (text: string) => `${outside.x.posts.filter((p) => p.text === text).length}x X, ${outside.linkedIn.posts.filter((p) => p.text === text).length}x LinkedIn`;
const base = 24; // hours a day
const ids: Record<string, string> = {};
ids.fine = await plan('Day 2 fine', 2 * base);
ids.net = await plan('Day 4 network away', 4 * base);
ids.slept = await plan('Day 6 slept over', 6 * base);
ids.changed = await plan('Day 8 old words', 8 * base);
ids.closed = await plan('Day 10 app closed 30 min', 10 * base);
ids.expired = await plan('Day 12 token ran out', 12 * base);
ids.later = await plan('Day 14 after renewal', 14 * base);
ids.limit = await plan('Day 16 rate limited', 16 * base);
ids.cut = await plan('Day 18 answer lost', 18 * base);
ids.busy = await plan('Day 20 X has trouble', 20 * base);
let now = 0; const go = async (h: number) => { now = h; await turn(`+${Math.round(h * 60)}m`); await sleep(14000); };
await go(2 * base + 0.05); log('day 2', await say(ids.fine!), arrived('Day 2 fine'));
await lx.down(); await ll.down();
await go(4 * base + 0.05); log('day 4 off', await say(ids.net!));
await i.page.getByRole('button', { name: 'Social Media', exact: true }).first().click(); await sleep(1500); await i.picture('h8-network-away');
await lx.up(); await sleep(14000); log('day 4 X back', await say(ids.net!), arrived('Day 4 network away'));
await ll.up(); await sleep(14000); log('day 4 both back', await say(ids.net!), arrived('Day 4 network away'));
await go(6 * base + 3); log('day 6 slept', await say(ids.slept!), arrived('Day 6 slept over'));
log('change', JSON.stringify((await api('PATCH', `/social/posts/${ids.changed}`, { intent: 'schedule', content: 'Day 9 new words', scheduled_for: at(2.9 * base) })).status));
await go(8 * base + 1); log('day 8 old hour', await say(ids.changed!));
await go(9 * base + 3); log('day 9 new hour', await say(ids.changed!), arrived('Day 8 old words'), arrived('Day 9 new words'));
await i.stop(); now = 10 * base + 0.5; await turn(`+${now * 60}m`);
i = await startInstance({ folder, environment: outside.variables }); await sleep(15000);
log('day 10 closed', await say(ids.closed!), arrived('Day 10 app closed 30 min'));
outside.linkedIn.fail({ status: 401, times: 999 });
await go(12 * base + 0.05); log('day 12 token', await say(ids.expired!), JSON.stringify((await api('GET', '/connect/social/accounts')).map((a: any) => [a.platform, a.isActive, a.lastError])));
await i.page.getByRole('button', { name: 'Social Media', exact: true }).first().click(); await sleep(2500); await i.picture('h8-token-out');
outside.linkedIn.recover();
log('reconnect', JSON.stringify(await api('POST', '/connect/social/accounts', { platform: 'linkedin', credentials: { accessToken: outside.linkedIn.accessToken } })));
await sleep(14000); log('after renewal', await say(ids.expired!), arrived('Day 12 token ran out'));
await go(14 * base + 0.05); log('day 14', await say(ids.later!), arrived('Day 14 after renewal'));
outside.x.fail({ on: '/2/tweets', status: 429, retryAfter: 600, times: 1 });
await go(16 * base + 0.05); await sleep(12000); log('day 16 rate limit', await say(ids.limit!), arrived('Day 16 rate limited'));
outside.linkedIn.fail({ on: '/rest/posts', cut: true });
await go(18 * base + 0.05); await sleep(12000); log('day 18 cut', await say(ids.cut!), arrived('Day 18 answer lost'));
outside.x.fail({ on: '/2/tweets', status: 503, times: 1 });
await go(20 * base + 0.05); await sleep(12000); log('day 20 503', await say(ids.busy!), arrived('Day 20 X has trouble'));
await i.page.reload(); await sleep(3000); await i.page.getByRole('button', { name: 'Social Media', exact: true }).first().click(); await sleep(2500); await i.picture('h8-posts-end');
log('problems', i.problems.slice(0, 5));
await i.stop(); await outside.close(); process.exit(0);
