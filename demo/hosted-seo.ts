/**
 * Search engine optimisation as the hosted service answers it: projects, keywords and reports as on one
 * machine, and besides them what only the service does.
 */

import { type Context, Hono } from 'hono';
import type { LocalSeoRequest, SeoKeyword, SeoProject, SeoProjectStats } from '#bridge/seo.ts';
import { fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { openDesktopDatabase } from '#main/databases/desktop-database.ts';
import { setLocalProviderKey } from '#main/seo/provider-login.ts';
import { answerSeoRequest } from '#main/seo/requests/router.ts';
import type { RequestUser } from '#server/http.ts';
import { type Company, reviewsOf } from './company.ts';

type Row = LooseRecord & { id: string };

type Options = {
  company: Company;
  dataForSeo: { login: string; password: string };
  userOf: (authorization: string) => Promise<RequestUser | null>;
};

const SEARCHES_OF_THEMES = [
  ['tide widget iphone', 'tide times lock screen'],
  ['tide app without subscription', 'free tide times'],
  ['tide times europe app'],
];

/** So long a run is under way. */
const MINING_MS = 3000;

export function hostedSeo({ company, dataForSeo, userOf }: Options): Hono {
  const database = openDesktopDatabase();
  const ready = setLocalProviderKey(database, dataForSeo);
  const { ownerEmail } = company;
  const engine = async <Payload>(
    method: LocalSeoRequest['method'],
    path: string,
    body?: LooseRecord,
  ): Promise<Payload> => {
    const reply = await answerSeoRequest({ method, path, body, ownerEmail }, database);
    if (!reply.ok) throw new Error(reply.message);
    return reply.data as Payload;
  };

  const rows = {
    opportunities: [] as Row[],
    threads: [] as Row[],
    backlinks: [] as Row[],
    mailboxes: [] as Row[],
    mines: [] as Row[],
    briefs: [] as Row[],
  };
  const add = (list: Row[], row: LooseRecord): Row => {
    const added = { ...row, id: crypto.randomUUID(), createdAt: new Date().toISOString() };
    list.unshift(added);
    return added;
  };
  const now = () => new Date().toISOString();
  const ok = (c: Context, data: object) => c.json({ data });
  const of = (list: Row[], c: Context) =>
    list.find(({ id }) => id === c.req.param('id')) ?? ({ id: '' } as Row);
  const remove = (list: Row[], c: Context) => {
    list.splice(list.indexOf(of(list, c)), 1);
    return ok(c, { deleted: true });
  };
  const listed = (list: Row[], c: Context) => {
    const { project, status } = c.req.query();
    return list.filter((row) => row.projectId === project && (!status || row.status === status));
  };
  const bodyOf = async (c: Context) => fieldsOf(await c.req.json().catch(() => ({})));
  const track = (projectId: unknown, keywords: unknown) =>
    engine<{ added: number }>('POST', '/keywords', { projectId, keywords });

  const app = new Hono();
  app.use(async (c, next) => {
    if (await userOf(c.req.header('authorization') ?? '')) return next();
    return c.json({ error: { code: 'AUTH_REQUIRED', message: 'Please sign in again.' } }, 401);
  });

  app.get('/settings/mailboxes', (c) => ok(c, { mailboxes: rows.mailboxes }));
  app.put('/settings/mailboxes', async (c) => {
    const { fromName, fromEmail, smtpHost, smtpPort } = await bodyOf(c);
    const state = { enabled: true, sentToday: 0, dailySendLimit: 25, verifyError: null };
    const mailbox = { fromName, fromEmail, smtpHost, smtpPort, ...state, lastVerifiedAt: now() };
    return ok(c, { mailbox: add(rows.mailboxes, mailbox) });
  });
  app.post('/settings/mailboxes/:id/verify', (c) =>
    ok(c, { mailbox: Object.assign(of(rows.mailboxes, c), { lastVerifiedAt: now() }) }),
  );
  app.delete('/settings/mailboxes/:id', (c) => remove(rows.mailboxes, c));

  const prospect = (projectId: unknown, url: string, keyword: string | null, place: number) => ({
    projectId,
    url,
    pageTitle: keyword && `The best apps for ${keyword}`,
    domain: new URL(url).host,
    discoveredFromKeyword: keyword,
    opportunityType: place % 2 === 0 ? 'listicle' : 'review',
    relevanceScore: keyword ? 92 - place * 7 : null,
    contactEmail: place % 3 === 0 ? `editor@${new URL(url).host}` : null,
    contactFormUrl: place % 3 === 1 ? `${url}/contact` : null,
    status: 'new',
  });
  app.get('/opportunities', (c) => {
    const scoreOf = ({ relevanceScore }: Row) => Number(relevanceScore);
    const best = listed(rows.opportunities, c).sort((one, other) => scoreOf(other) - scoreOf(one));
    return ok(c, { opportunities: best });
  });
  app.post('/opportunities/discover', async (c) => {
    const { projectId } = await bodyOf(c);
    const path = `/keywords?project=${projectId}&limit=8`;
    const { keywords } = await engine<{ keywords: SeoKeyword[] }>('GET', path);
    const found = keywords.flatMap(({ keyword, latestTopDomains }, place) => {
      const domain = latestTopDomains.at(-1);
      const url = `https://${domain}/${keyword.replaceAll(' ', '-')}`;
      const isKnown = rows.opportunities.some((row) => row.url === url);
      return domain && !isKnown ? prospect(projectId, url, keyword, place) : [];
    });
    for (const page of found) add(rows.opportunities, page);
    const [pagesInspected, created] = [keywords.length, found.length];
    const counts = { candidatesConsidered: keywords.length * 3, skippedAlreadyLinked: 0 };
    return ok(c, { discovery: { pagesInspected, created, ...counts } });
  });
  app.post('/opportunities', async (c) => {
    const { projectId, url } = await bodyOf(c);
    const opportunity = add(rows.opportunities, prospect(projectId, String(url), null, 0));
    return ok(c, { opportunity });
  });
  app.patch('/opportunities/:id', async (c) =>
    ok(c, { opportunity: Object.assign(of(rows.opportunities, c), await bodyOf(c)) }),
  );
  app.post('/opportunities/:id/draft', (c) => {
    const page = Object.assign(of(rows.opportunities, c), { status: 'drafted' });
    const thread = add(rows.threads, {
      projectId: page.projectId,
      opportunityId: page.id,
      subject: `A missing app in “${page.pageTitle ?? page.url}”`,
      pitchBody: `Hello,\n\nyour page answers what our users ask us. One app would round it off…\n\nMaya`,
      personalizationNotes: ['The page compares apps of the same kind.'],
      contactEmail: page.contactEmail,
      status: 'draft',
      sendError: null,
      followupCount: 0,
      maxFollowups: 2,
      lastMessageAt: null,
      sentAt: null,
      updatedAt: now(),
    });
    return ok(c, { thread });
  });

  app.get('/threads', (c) => ok(c, { threads: listed(rows.threads, c) }));
  app.get('/threads/:id', (c) => {
    const thread = of(rows.threads, c);
    const opportunity = rows.opportunities.find(({ id }) => id === thread.opportunityId);
    const reply = { id: 'reply', direction: 'inbound', sentAt: thread.lastMessageAt };
    const body = 'Thanks, I have added it to the list.\nEditor';
    const messages = thread.status === 'replied' ? [{ ...reply, body }] : [];
    return ok(c, { thread, opportunity, messages });
  });
  app.patch('/threads/:id', async (c) =>
    ok(c, { thread: Object.assign(of(rows.threads, c), await bodyOf(c)) }),
  );
  app.post('/threads/:id/:action', async (c) => {
    const thread = of(rows.threads, c);
    const action = c.req.param('action');
    if (action === 'queue') thread.status = 'queued';
    // The editors of the made-up web answer at once.
    if (action === 'send') Object.assign(thread, { status: 'replied', sentAt: now() });
    if (action === 'stop') thread.maxFollowups = thread.followupCount;
    if (action === 'won') {
      thread.status = 'won';
      const { sourceUrl } = await bodyOf(c);
      if (sourceUrl) await addLink(thread.projectId, String(sourceUrl));
    }
    thread.lastMessageAt = now();
    return ok(c, { thread });
  });

  async function addLink(projectId: unknown, sourceUrl: string): Promise<Row> {
    const { project } = await engine<{ project: SeoProject }>('GET', `/projects/${projectId}`);
    return add(rows.backlinks, {
      projectId,
      sourceUrl,
      targetUrl: project.websiteUrl,
      anchorText: project.name,
      status: 'live',
      verifyError: null,
      relAttributes: [],
      lastVerifiedAt: now(),
    });
  }
  app.get('/backlinks', (c) => ok(c, { backlinks: listed(rows.backlinks, c) }));
  app.post('/backlinks', async (c) => {
    const { projectId, sourceUrl } = await bodyOf(c);
    return ok(c, { backlink: await addLink(projectId, String(sourceUrl)) });
  });
  app.post('/backlinks/:id/verify', (c) =>
    ok(c, { verification: Object.assign(of(rows.backlinks, c), { lastVerifiedAt: now() }) }),
  );
  app.delete('/backlinks/:id', (c) => remove(rows.backlinks, c));

  app.get('/complaints', (c) => ok(c, { mines: listed(rows.mines, c) }));
  app.get('/complaints/:id', (c) => ok(c, { mine: of(rows.mines, c) }));
  app.post('/complaints/mine', async (c) => {
    const { projectId, apps } = await bodyOf(c);
    const mined = (apps as LooseRecord[]).map((one) => ({ ...one, lowRatingCount: 38 }));
    const names = mined.map((one) => String(fieldsOf(one).name));
    const run = { projectId, apps: mined, clusters: [], reviewCount: 0, error: null };
    const mine = add(rows.mines, { ...run, status: 'running', finishedAt: null });
    setTimeout(() => {
      const [first] = company.apps;
      const low = first
        ? reviewsOf(company, first, 'apple').filter(({ rating }) => rating <= 2)
        : [];
      const themes = Map.groupBy(low, ({ title }) => title);
      const clusters = [...themes].slice(0, 4).map(([theme, reviews], place) => ({
        theme,
        suggestedPageType: 'alternative',
        apps: names,
        frequency: ['high', 'medium'][place] ?? 'low',
        quotes: [...new Set(reviews.map(({ text }) => text))],
        searchQueries: SEARCHES_OF_THEMES[place] ?? [],
      }));
      const end = { status: 'done', finishedAt: now(), reviewCount: 38 * mined.length };
      Object.assign(mine, { clusters, ...end });
    }, MINING_MS);
    return ok(c, { mine });
  });
  app.post('/complaints/:id/track', async (c) =>
    ok(c, await track(of(rows.mines, c).projectId, (await bodyOf(c)).queries)),
  );

  app.get('/briefs', (c) => ok(c, { briefs: listed(rows.briefs, c) }));
  app.get('/briefs/:id', (c) => {
    const row = of(rows.briefs, c);
    const { title, h1 } = fieldsOf(row.brief);
    return ok(c, { brief: row, markdown: `# ${title}\n\n${h1}` });
  });
  app.post('/briefs', async (c) => {
    const { projectId, keyword, pageType } = await bodyOf(c);
    const brief = {
      title: `${keyword}: what works and what to avoid`,
      metaDescription: `A short, honest answer to “${keyword}”, with the apps that solve it.`,
      h1: `${keyword}`,
      answerFirst100Words: `Whoever searches for ${keyword} wants a quick answer: here it is.`,
      outline: [
        { h2: 'The short answer', bullets: ['Name the app', 'Say for whom it is'] },
        { h2: 'How they compare', bullets: ['Price', 'What each lacks'] },
      ],
      competitorsToInclude: [
        { name: 'Harbor Tides', honestPositioning: 'strong on charts, weak on alerts' },
      ],
      secondaryKeywords: [`${keyword} free`, `best ${keyword}`],
      faq: [{ question: `Is there a free way to ${keyword}?`, answer: 'Yes, with limits.' }],
      ctaLine: 'Try it at your beach today.',
      screenshotBrief: 'The chart of today with the next high tide marked.',
    };
    const row = { projectId, keyword, pageType, status: 'draft', publishedUrl: null, brief };
    return ok(c, { brief: add(rows.briefs, row) });
  });
  app.patch('/briefs/:id', async (c) =>
    ok(c, { brief: Object.assign(of(rows.briefs, c), await bodyOf(c)) }),
  );
  app.delete('/briefs/:id', (c) => remove(rows.briefs, c));

  // The engine of one machine knows of no links.
  app.get('/projects/:id/stats', async (c) => {
    const id = c.req.param('id');
    const of = (list: Row[], ...statuses: string[]) =>
      list.filter(
        ({ projectId, status }) =>
          projectId === id && (statuses.length === 0 || statuses.includes(String(status))),
      ).length;
    const { stats } = await engine<{ stats: SeoProjectStats }>(
      'GET',
      `/projects/${id}/stats?days=${c.req.query('days') ?? ''}`,
    );
    const contacted = of(rows.threads, 'sent', 'replied', 'won', 'lost');
    const replied = of(rows.threads, 'replied', 'won');
    const outreach = {
      opportunities: of(rows.opportunities),
      contacted,
      replied,
      won: of(rows.threads, 'won'),
      replyRatePct: contacted === 0 ? 0 : (replied / contacted) * 100,
    };
    const backlinks = { ...stats.backlinks, live: of(rows.backlinks, 'live') };
    return ok(c, { stats: { ...stats, outreach, backlinks } });
  });

  const presets = [
    {
      variable: 'audience',
      label: 'Audiences',
      values: ['surfers', 'anglers', 'sailors', 'families'],
    },
  ];
  app.get('/templates/presets', (c) => ok(c, { presets }));
  app.post('/templates/expand', async (c) => {
    const { template, variables, projectId } = await bodyOf(c);
    const path = `/keywords?project=${projectId}&limit=500`;
    const { keywords } = await engine<{ keywords: SeoKeyword[] }>('GET', path);
    const tracked = new Set(keywords.map(({ keyword }) => keyword));
    const { project } = await engine<{ project: SeoProject }>('GET', `/projects/${projectId}`);
    const own = company.apps.find(({ appleId }) => appleId === project.appId);
    const ofApp: LooseRecord = own ? { app: [own.name], category: [own.category] } : {};
    const fill = (text: string): string[] => {
      const [variable, name = ''] = /\{\s*([\w-]+)\s*\}/.exec(text) ?? [];
      if (!variable) return [text];
      const given = (fieldsOf(variables)[name] as string[] | undefined) ?? [];
      const preset = presets.find((one) => one.variable === name)?.values;
      const known = preset ?? (ofApp[name] as string[] | undefined) ?? [];
      return (given.length > 0 ? given : known).flatMap((value) =>
        fill(text.replace(variable, value)),
      );
    };
    const expanded = fill(String(template)).map((keyword, place) => ({
      keyword,
      searchVolume: place % 4 === 3 ? null : 90 * (place + 2),
      zeroVolume: place % 4 === 3,
      alreadyTracked: tracked.has(keyword.toLowerCase()),
    }));
    return ok(c, { rows: expanded });
  });
  const trackAll = async (c: Context) => {
    const { projectId, keywords } = await bodyOf(c);
    return ok(c, await track(projectId, keywords));
  };
  app.post('/templates/track', trackAll);
  app.post('/keywords/seed/track', trackAll);

  app.all('*', async (c) => {
    await ready;
    const { method, url } = c.req;
    const reply = await answerSeoRequest(
      {
        method: method as LocalSeoRequest['method'],
        path: url.slice(url.indexOf('/v1/seo') + '/v1/seo'.length),
        body: await bodyOf(c),
        ownerEmail,
      },
      database,
    );
    if (reply.ok) return c.json({ data: reply.data });
    const { code, message, status } = reply;
    return c.json({ error: { code, message } }, status as 400);
  });
  return app;
}
