import { adsDisplayStatus } from '../src/renderer/ads/row-texts.ts';
for (const r of [
  ['meta paused campaign', 'ACTIVE', 'CAMPAIGN_PAUSED'], ['meta adset paused', 'ACTIVE', 'ADSET_PAUSED'], ['meta rejected', 'ACTIVE', 'DISAPPROVED'], ['meta in review', 'ACTIVE', 'PENDING_REVIEW'], ['issues', 'ACTIVE', 'WITH_ISSUES'], ['billing', 'ACTIVE', 'PENDING_BILLING_INFO'], ['switch off & rejected', 'PAUSED', 'DISAPPROVED'], ['in process', 'ACTIVE', 'IN_PROCESS'], ['preapproved', 'ACTIVE', 'PREAPPROVED'],
  ['tiktok', 'ENABLE', 'ADGROUP_STATUS_DELIVERY_OK'], ['tiktok', 'ENABLE', 'AD_STATUS_AUDIT_DENY'], ['tiktok balance', 'ENABLE', 'ADVERTISER_ACCOUNT_PUNISH'], ['tiktok budget', 'ENABLE', 'CAMPAIGN_STATUS_BUDGET_EXCEED'], ['tt', 'ENABLE', 'CAMPAIGN_STATUS_ENABLE'], ['tt', 'ENABLE', 'ADGROUP_STATUS_TIME_DONE'],
] as const) console.log(r[0], r[1], r[2], '=>', JSON.stringify(adsDisplayStatus({ status: r[1], displayStatus: r[2], servingStatus: null } as never)));
console.log('apple not running', adsDisplayStatus({ status: 'ENABLED', displayStatus: 'ON_HOLD', servingStatus: 'NOT_RUNNING' } as never), adsDisplayStatus({ status: 'ENABLED', displayStatus: null, servingStatus: 'NOT_RUNNING' } as never));
const { startMetaGraph } = await import('../demo/meta-graph.ts'); const { createCompany } = await import('../demo/company.ts');
const meta = await startMetaGraph(createCompany({ days: 20 })); Object.assign(process.env, meta.variables);
const t = await import('../src/integrations/meta-ads/transport.ts');
meta.fail({ on: '/ads?', status: 500, times: 3, retryAfter: null, body: '{"error":{"code":1,"message":"Please reduce the amount of data you\'re asking for, then retry your request"}}' });
const rows = await t.readAllPages((p) => t.readPage({ accessToken: meta.accessToken }, `/act_${meta.accounts[0]!.id}/ads`, { fields: 'id,name' }, p));
console.log('rows', rows.length, 'of', meta.accounts[0]!.campaigns.flatMap((c) => c.groups.flatMap((g) => g.ads)).length, meta.requests.map((r) => /limit=\d+/.exec(r)?.[0]));
const { startLinkedIn } = await import('../demo/linkedin.ts'); const li = await startLinkedIn(); Object.assign(process.env, li.variables);
const { linkedIn } = await import('../src/integrations/social/linkedin.ts');
const RealDate = Date; for (const ahead of [0, 250, 700, 2000]) { const off = ahead * 864e5; globalThis.Date = class extends RealDate { constructor(...a: any[]) { a.length ? super(...(a as [any])) : super(RealDate.now() + off); } static override now() { return RealDate.now() + off; } } as never; globalThis.Date.UTC = RealDate.UTC; globalThis.Date.parse = RealDate.parse;
  const n = li.requests.length; try { await linkedIn.publish({ accessToken: li.accessToken }, { id: 'Lr7204417', name: 'x' }, { text: `in ${ahead} days`, media: [] }); } catch (e) { console.log(String(e)); } console.log('LinkedIn in', ahead, 'days:', li.posts.at(-1)?.text, li.requests.length - n, 'requests'); }
process.exit(0);
