import net from 'node:net';
import http from 'node:http';
import https from 'node:https';
import { readFileSync } from 'node:fs';
import { mkdtempSync } from 'node:fs';
import { startInstance, type Instance } from '../e2e/harness.ts';
import { startOutsideServices } from '../demo/outside-services.ts';
import { createCompany } from '../demo/company.ts';
import { sleep, turn } from './common.ts';
let nextPort = 21890;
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
outside.variables.ORVANTA_URL_X = lx.address; 
let hotel = false; const pem = (n: string) => ({ key: readFileSync(`/tmp/h8-tls/${n}.key`), cert: readFileSync(`/tmp/h8-tls/${n}.pem`) });
const secure = (n: string, port: number) => https.createServer(pem(n), (q, r) => { const u = http.request(outside.linkedIn.address + q.url, { method: q.method, headers: q.headers }, (a) => { r.writeHead(a.statusCode!, a.headers); a.pipe(r); }); q.pipe(u); }).listen(port, '127.0.0.1');
let tls = secure('good', 21899);
const wifi = async (n: string) => { tls.closeAllConnections(); await new Promise((r) => tls.close(r)); tls = secure(n, 21899); await sleep(200); };
outside.variables.ORVANTA_URL_LINKEDIN = 'https://127.0.0.1:21899'; outside.variables.NODE_EXTRA_CA_CERTS = '/tmp/h8-tls/good.pem'; process.env.NODE_TLS_REJECT_UNAUTHORIZED = '1';

const folder = mkdtempSync('/tmp/h8-posts2-');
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

const min = 1 / 60;
let off = 0; // hours
const go = async (h: number) => { off = h; await turn(`+${Math.round(h * 60)}m`); await sleep(3000); };
const soon = (m = 1) => m * min;
const screen = async (name: string) => { await i.page.reload(); await sleep(3000); await i.page.getByRole('button', { name: 'Social Media', exact: true }).first().click(); await sleep(2500); await i.picture(name); };
// the hotel's Wi-Fi
await wifi('hotel'); const h = await plan('Hotel Wi-Fi', soon(0.2), only('linkedin')); await sleep(26000); log('hotel', await say(h));
await wifi('good'); await sleep(14000); log('signed in to the Wi-Fi', await say(h), arrived('Hotel Wi-Fi'));
// changed and moved
const c = await plan('Old words', 24); log('moved', (await api('PATCH', `/social/posts/${c}`, { intent: 'schedule', content: 'New words', scheduled_for: at(26) })).status);
const far = await plan('Next week on LinkedIn', 24 * 7, only('linkedin')); const far2 = await plan('In two weeks on LinkedIn', 24 * 14, only('linkedin'));
await go(24 + 0.2); log('old hour', await say(c)); await go(26 - soon(0.4)); await sleep(45000); log('new hour', await say(c), arrived('Old words'), arrived('New words'));
// the token runs out
const e = await plan('Token out', soon(0.2)); outside.linkedIn.fail({ status: 401, times: 9999 }); await sleep(30000); log('token', await say(e));
await screen('h8-token'); await i.page.getByRole('tab', { name: 'Calendar' }).click().catch(() => 0); await sleep(1500); await i.picture('h8-token-calendar');
const e2 = await plan('Planned while the token is out', soon(0.2), only('linkedin')); log('planning on a refused account', e2); await sleep(26000); log('token 2', await say(e2));
outside.linkedIn.recover(); log('renewed', (await api('POST', '/connect/social/accounts', { platform: 'linkedin', credentials: { accessToken: outside.linkedIn.accessToken } })).isActive);
await sleep(13000); log('after', await say(e), await say(e2));
log('publish now', (await api('POST', `/social/posts/${e}/publish`)).status, arrived('Token out'));
// rate limit, and X down
outside.x.fail({ on: '/2/tweets', status: 429, retryAfter: 600 }); const r = await plan('Rate limited', soon(0.2)); await sleep(30000); log('429', await say(r), arrived('Rate limited'));
outside.x.fail({ on: '/2/tweets', cut: true }); const k = await plan('Answer lost', soon(0.2)); await sleep(30000); log('cut', await say(k), arrived('Answer lost'));
await i.page.reload(); await sleep(2500); await i.page.getByRole('button', { name: 'Social Media', exact: true }).first().click(); await sleep(1500);
await i.page.getByText('Answer lost').first().click(); await sleep(1200); await i.picture('h8-lost-answer-dialog');
log('publish again', JSON.stringify((await api('POST', `/social/posts/${k}/publish`)).social_media_platform_posts?.map((d: any) => d.error ?? d.status)), arrived('Answer lost'));
// quit while it is being sent
outside.x.fail({ on: '/2/tweets', delayMs: 6000 }); const q = await plan('Quit while sending', soon(0.15), only('twitter'));
while (!(await say(q)).includes('publishing')) await sleep(300); i.process.kill('SIGKILL'); await sleep(8000); await i.stop().catch(() => 0);
i = await startInstance({ folder, environment: outside.variables }); await sleep(12000); log('killed while sending', await say(q), arrived('Quit while sending'));
await i.stop(); await outside.close(); process.exit(0);
