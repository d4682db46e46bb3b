import { requestJson } from '../src/node/request.ts'; import { isSurelyUnsent, posted } from '../src/integrations/social/platform.ts';
for (const host of ['http://one.test', 'http://two.test', 'http://mixed.test', 'http://nowhere.test']) {
  const t = Date.now();
  try { await posted(requestJson({ name: 'X', address: host }, '/2/tweets', { method: 'POST', body: { text: 'a' } })); } catch (e: any) { let c = e; const codes = []; while (c) { codes.push(c.code ?? c.name); c = c.cause; } console.log(host, Date.now() - t, 'ms', 'kept planned:', isSurelyUnsent(e), '|', e.message, codes.join(' < ')); }
}
