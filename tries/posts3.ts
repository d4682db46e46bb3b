import net from 'node:net';
import { mkdtempSync } from 'node:fs';
import { startInstance, type Instance } from '../e2e/harness.ts';
import { startOutsideServices } from '../demo/outside-services.ts';
import { createCompany } from '../demo/company.ts';
import { sleep, turn } from './common.ts';
let nextPort = 21870;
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
const folder = mkdtempSync('/tmp/h8-posts3-');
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

outside.linkedIn.fail({ on: '/rest/posts', cut: true }); outside.x.fail({ on: '/2/tweets', status: 429, retryAfter: 600 });
const p = await plan('One unknown, one refused', 0.003); await sleep(26000); log(await say(p), arrived('One unknown, one refused'));
await i.page.getByRole('button', { name: 'Social Media', exact: true }).first().click(); await i.page.getByText('One unknown').first().click(); await sleep(800);
await i.page.getByRole('button', { name: 'Publish now' }).click(); await sleep(5000); await i.picture('h8-twice'); log('after "Publish now"', await say(p), arrived('One unknown, one refused'));
await i.stop(); await outside.close(); process.exit(0);
