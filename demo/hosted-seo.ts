/**
 * Search engine optimisation as the hosted service answers it: projects, keywords and reports as on one
 * machine, and besides them what only the service does.
 */

import { Hono, type MiddlewareHandler } from 'hono';
import { requestOf } from '#common/api/request.ts';
import type { Route } from '#common/api/route.ts';
import { seoKeywordRoutes, seoProjectRoutes } from '#common/api/seo.ts';
import {
  seoLinkRoutes,
  seoMailboxRoutes,
  seoPageRoutes,
  type ThreadAction,
} from '#common/api/seo-outreach.ts';
import { asArray, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import type {
  MinedApp,
  NewMailbox,
  PageType,
  SeoBacklink,
  SeoComplaintMine,
  SeoMailbox,
  SeoOpportunity,
  SeoPageBrief,
  SeoThread,
} from '#common/seo-outreach.ts';
import { openDesktopDatabase } from '#main/databases/desktop-database.ts';
import { createSeoEngine } from '#main/seo/engine.ts';
import { setLocalProviderKey } from '#main/seo/provider-login.ts';
import { area, type Handlers, serve } from '#server/api/area.ts';
import { errorHandler } from '#server/api/errors.ts';
import { missing } from '#server/api/requests.ts';
import { jsonBody, ok, type ServerEnv } from '#server/http.ts';
import { type Company, reviewsOf } from './company.ts';

type Options = {
  company: Company;
  dataForSeo: { login: string; password: string };
  signedIn: MiddlewareHandler<ServerEnv>;
};

type InProject<Row> = Row & { projectId: string };

const SEARCHES_OF_THEMES = [
  ['tide widget iphone', 'tide times lock screen'],
  ['tide app without subscription', 'free tide times'],
  ['tide times europe app'],
];

/** So long a run is under way. */
const MINING_MS = 3000;

const MAX_BODY_BYTES = 1024 * 1024;

export function hostedSeo({ company, dataForSeo, signedIn }: Options): Hono<ServerEnv> {
  const database = openDesktopDatabase();
  const ready = setLocalProviderKey(database, dataForSeo);
  const answer = createSeoEngine(database);
  const { ownerEmail } = company;
  async function engine<Input extends object, Reply>(
    route: Route<Input, Reply>,
    input: NoInfer<Input>,
  ): Promise<Reply> {
    const { ok: isAnswered, data } = await answer(requestOf(route, input), ownerEmail);
    const reply = fieldsOf(data);
    if (!isAnswered) throw new Error(String(fieldsOf(reply.error).message));
    return reply.data as Reply;
  }

  const rows = {
    opportunities: [] as InProject<SeoOpportunity>[],
    threads: [] as InProject<SeoThread & { opportunityId: string }>[],
    backlinks: [] as InProject<SeoBacklink>[],
    mailboxes: [] as SeoMailbox[],
    mines: [] as SeoComplaintMine[],
    briefs: [] as SeoPageBrief[],
  };
  const now = () => new Date().toISOString();
  const made = () => ({ id: crypto.randomUUID(), createdAt: now() });
  const add = <Row>(list: Row[], row: Row): Row => {
    list.unshift(row);
    return row;
  };
  const of = <Row extends { id: string }>(list: Row[], id: unknown): Row =>
    list.find((row) => row.id === id) ?? missing('That');
  const remove = <Row extends { id: string }>(list: Row[], id: unknown) => {
    list.splice(list.indexOf(of(list, id)), 1);
    return { deleted: true as const };
  };
  const listed = <Row extends { projectId: string; status: string }>(
    list: Row[],
    { project, status }: { project?: unknown; status?: unknown },
  ) => list.filter((row) => row.projectId === project && (!status || row.status === status));
  const track = async (projectId: unknown, keywords: unknown) => {
    const wanted = asArray(keywords).map(String);
    const asked = { projectId: String(projectId), keywords: wanted };
    const { added } = await engine(seoKeywordRoutes.addKeywords, asked);
    return { added };
  };

  const mailboxes: Handlers<typeof seoMailboxRoutes> = {
    listMailboxes: (c) => ok(c, { mailboxes: rows.mailboxes }),
    saveMailbox: (c, given) => {
      const { fromName, fromEmail, smtpHost, smtpPort } = given as NewMailbox;
      const state = { enabled: true, sentToday: 0, dailySendLimit: 25, verifyError: null };
      const mailbox = { fromName, fromEmail, smtpHost, smtpPort, ...state, lastVerifiedAt: now() };
      return ok(c, { mailbox: add(rows.mailboxes, { ...made(), ...mailbox }) });
    },
    verifyMailbox: (c, { id }) =>
      ok(c, { mailbox: Object.assign(of(rows.mailboxes, id), { lastVerifiedAt: now() }) }),
    deleteMailbox: (c, { id }) => ok(c, remove(rows.mailboxes, id)),
  };

  const prospect = (
    projectId: string,
    url: string,
    keyword: string | null,
    place: number,
  ): InProject<SeoOpportunity> => ({
    ...made(),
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

  async function addLink(projectId: string, sourceUrl: string): Promise<SeoBacklink> {
    const { project } = await engine(seoProjectRoutes.getProject, { id: projectId });
    return add(rows.backlinks, {
      ...made(),
      projectId,
      sourceUrl,
      targetUrl: project.websiteUrl ?? '',
      anchorText: project.name,
      status: 'live',
      verifyError: null,
      relAttributes: [],
      lastVerifiedAt: now(),
    });
  }

  const changes: Readonly<Record<ThreadAction, (thread: SeoThread) => Partial<SeoThread>>> = {
    queue: () => ({ status: 'queued' }),
    // The editors of the made-up web answer at once.
    send: () => ({ status: 'replied', sentAt: now() }),
    stop: ({ followupCount }) => ({ maxFollowups: followupCount }),
    won: () => ({ status: 'won' }),
  };

  const links: Handlers<typeof seoLinkRoutes> = {
    listBacklinks: (c, given) => ok(c, { backlinks: listed(rows.backlinks, given) }),
    addBacklink: async (c, { projectId, sourceUrl }) =>
      ok(c, { backlink: await addLink(String(projectId), String(sourceUrl)) }),
    verifyBacklink: (c, { id }) =>
      ok(c, { verification: Object.assign(of(rows.backlinks, id), { lastVerifiedAt: now() }) }),
    removeBacklink: (c, { id }) => ok(c, remove(rows.backlinks, id)),

    listOpportunities: (c, given) => {
      const best = listed(rows.opportunities, given).sort(
        (one, other) => Number(other.relevanceScore) - Number(one.relevanceScore),
      );
      return ok(c, { opportunities: best });
    },
    discoverOpportunities: async (c, given) => {
      const project = String(given.projectId);
      const { keywords } = await engine(seoKeywordRoutes.listKeywords, { project, limit: 8 });
      const found = keywords.flatMap(({ keyword, latestTopDomains }, place) => {
        const domain = latestTopDomains.at(-1);
        const url = `https://${domain}/${keyword.replaceAll(' ', '-')}`;
        const isKnown = rows.opportunities.some((row) => row.url === url);
        return domain && !isKnown ? prospect(project, url, keyword, place) : [];
      });
      for (const page of found) add(rows.opportunities, page);
      const [pagesInspected, created] = [keywords.length, found.length];
      const counts = { candidatesConsidered: keywords.length * 3, skippedAlreadyLinked: 0 };
      return ok(c, { discovery: { pagesInspected, created, ...counts } });
    },
    addOpportunity: (c, { projectId, url }) => {
      const page = prospect(String(projectId), String(url), null, 0);
      return ok(c, { opportunity: add(rows.opportunities, page) });
    },
    updateOpportunity: (c, { id, status }) =>
      ok(c, { opportunity: Object.assign(of(rows.opportunities, id), { status }) }),
    draftPitch: (c, { id }) => {
      const page = Object.assign(of(rows.opportunities, id), { status: 'drafted' });
      const thread = add(rows.threads, {
        ...made(),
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
    },

    listThreads: (c, given) => ok(c, { threads: listed(rows.threads, given) }),
    getThread: (c, { id }) => {
      const thread = of(rows.threads, id);
      const opportunity = rows.opportunities.find((page) => page.id === thread.opportunityId);
      const body = 'Thanks, I have added it to the list.\nEditor';
      const sentAt = thread.lastMessageAt ?? now();
      const reply = { id: 'reply', direction: 'inbound' as const, sentAt, body };
      return ok(c, { thread, opportunity, messages: thread.status === 'replied' ? [reply] : [] });
    },
    updateThread: (c, { id, subject, pitchBody }) =>
      ok(c, { thread: Object.assign(of(rows.threads, id), { subject, pitchBody }) }),
    changeThread: async (c, { id, action, sourceUrl }) => {
      const thread = of(rows.threads, id);
      const change = changes[action as ThreadAction] ?? missing('Action');
      Object.assign(thread, change(thread), { lastMessageAt: now() });
      if (action === 'won' && sourceUrl) await addLink(thread.projectId, String(sourceUrl));
      return ok(c, { thread });
    },
  };

  const presets = [
    {
      variable: 'audience',
      label: 'Audiences',
      values: ['surfers', 'anglers', 'sailors', 'families'],
    },
  ];

  /** Every text that comes of a template, with each value of each of its variables. */
  async function expand(projectId: string, template: string, variables: LooseRecord) {
    const { project } = await engine(seoProjectRoutes.getProject, { id: projectId });
    const own = company.apps.find(({ appleId }) => appleId === project.appId);
    const ofApp: Readonly<Record<string, string[]>> = own
      ? { app: [own.name], category: [own.category] }
      : {};
    const fill = (text: string): string[] => {
      const [variable, name = ''] = /\{\s*([\w-]+)\s*\}/.exec(text) ?? [];
      if (!variable) return [text];
      const given = asArray(variables[name]).map(String);
      const preset = presets.find((one) => one.variable === name)?.values;
      const known = preset ?? ofApp[name] ?? [];
      return (given.length > 0 ? given : known).flatMap((value) =>
        fill(text.replace(variable, value)),
      );
    };
    return fill(template);
  }

  const pages: Handlers<typeof seoPageRoutes> = {
    listMines: (c, given) => ok(c, { mines: listed(rows.mines, given) }),
    getMine: (c, { id }) => ok(c, { mine: of(rows.mines, id) }),
    startMine: (c, { projectId, apps }) => {
      const mined = (apps as MinedApp[]).map((one) => ({ ...one, lowRatingCount: 38 }));
      const mine: SeoComplaintMine = add(rows.mines, {
        ...made(),
        ...{ projectId: String(projectId), apps: mined, clusters: [], reviewCount: 0 },
        ...{ status: 'running', error: null, finishedAt: null },
      });
      setTimeout(() => {
        const [first] = company.apps;
        const low = first
          ? reviewsOf(company, first, 'apple').filter(({ rating }) => rating <= 2)
          : [];
        const themes = Map.groupBy(low, ({ title }) => title);
        mine.clusters = [...themes].slice(0, 4).map(([theme, reviews], place) => ({
          theme,
          suggestedPageType: 'alternative',
          apps: mined.map(({ name }) => name),
          frequency: ['high', 'medium'][place] ?? 'low',
          quotes: [...new Set(reviews.map(({ text }) => text))],
          searchQueries: SEARCHES_OF_THEMES[place] ?? [],
        }));
        const end = { status: 'done', finishedAt: now(), reviewCount: 38 * mined.length } as const;
        Object.assign(mine, end);
      }, MINING_MS);
      return ok(c, { mine });
    },
    trackComplaintQueries: async (c, { id, queries }) =>
      ok(c, await track(of(rows.mines, id).projectId, queries)),

    listBriefs: (c, given) => ok(c, { briefs: listed(rows.briefs, given) }),
    getBrief: (c, { id }) => {
      const row = of(rows.briefs, id);
      return ok(c, { brief: row, markdown: `# ${row.brief.title}\n\n${row.brief.h1}` });
    },
    createBrief: (c, { projectId, keyword, pageType }) => {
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
      const row = add(rows.briefs, {
        ...made(),
        ...{ projectId: String(projectId), keyword: String(keyword), brief },
        ...{ pageType: pageType as PageType, status: 'draft', publishedUrl: null },
      });
      return ok(c, { brief: row });
    },
    updateBrief: (c, { id, status, publishedUrl }) =>
      ok(c, { brief: Object.assign(of(rows.briefs, id), { status, publishedUrl }) }),
    deleteBrief: (c, { id }) => ok(c, remove(rows.briefs, id)),

    listTemplatePresets: (c) => ok(c, { presets }),
    expandTemplate: async (c, { template, variables, projectId }) => {
      const project = String(projectId);
      const { keywords } = await engine(seoKeywordRoutes.listKeywords, { project, limit: 500 });
      const tracked = new Set(keywords.map(({ keyword }) => keyword));
      const texts = await expand(project, String(template), fieldsOf(variables));
      const expanded = texts.map((keyword, place) => ({
        keyword,
        searchVolume: place % 4 === 3 ? null : 90 * (place + 2),
        zeroVolume: place % 4 === 3,
        alreadyTracked: tracked.has(keyword.toLowerCase()),
      }));
      return ok(c, { rows: expanded });
    },
    trackTemplateKeywords: async (c, { projectId, keywords }) =>
      ok(c, await track(projectId, keywords)),
    trackSeedKeywords: async (c, { projectId, keywords }) =>
      ok(c, await track(projectId, keywords)),
  };

  const app = new Hono<ServerEnv>().onError(errorHandler);
  app.use('/seo/*', jsonBody(MAX_BODY_BYTES), signedIn);
  serve(app, [
    ...area(seoMailboxRoutes, async () => mailboxes),
    ...area(seoLinkRoutes, async () => links),
    ...area(seoPageRoutes, async () => pages),
    ...area({ getStats: seoProjectRoutes.getStats }, async () => ({
      // The engine of one machine knows of no links.
      getStats: async (c, { id, days }) => {
        const count = (list: { projectId: string; status: string }[], ...statuses: string[]) =>
          list.filter(
            ({ projectId, status }) =>
              projectId === id && (statuses.length === 0 || statuses.includes(status)),
          ).length;
        const asked = { id: String(id), days: Number(days) || undefined };
        const { stats } = await engine(seoProjectRoutes.getStats, asked);
        const contacted = count(rows.threads, 'sent', 'replied', 'won', 'lost');
        const replied = count(rows.threads, 'replied', 'won');
        const outreach = {
          opportunities: count(rows.opportunities),
          contacted,
          replied,
          won: count(rows.threads, 'won'),
          replyRatePct: contacted === 0 ? 0 : (replied / contacted) * 100,
        };
        const backlinks = { ...stats.backlinks, live: count(rows.backlinks, 'live') };
        return ok(c, { stats: { ...stats, outreach, backlinks } });
      },
    })),
  ]);
  app.all('/seo/*', async (c) => {
    await ready;
    const { method, url } = c.req;
    const path = url.slice(url.indexOf('/v1/') + '/v1'.length);
    const { status, data } = await answer({ method, path, body: c.get('body') }, ownerEmail);
    return c.json(fieldsOf(data), status as 200);
  });
  return app;
}
