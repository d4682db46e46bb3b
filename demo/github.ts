/**
 * GitHub with a repository for each of the company's apps, and the App that the owner installed on the
 * company's account.
 */

import { createPublicKey, generateKeyPairSync, randomUUID } from 'node:crypto';
import type { HttpBindings } from '@hono/node-server';
import { type Context, Hono } from 'hono';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import { jwtVerify } from 'jose';
import { addDays } from '#common/days.ts';
import { asArray, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { addressVariables } from '#node/service-addresses.ts';
import type { Company, CompanyApp } from './company.ts';
import { consentPage } from './consent-page.ts';
import { type DemoService, startService } from './service.ts';

type GitHubIssue = {
  number: number;
  title: string;
  body: string | null;
  labels: string[];
  createdAt: string;
  isPullRequest: boolean;
};

export type GitHubRepository = {
  id: number;
  owner: string;
  name: string;
  app: CompanyApp;
  files: Record<string, string>;
  issues: GitHubIssue[];
};

export type GitHubService = DemoService & {
  variables: Record<string, string>;
  /** A personal token that reaches every repository. */
  token: string;
  /** What a server must be told to act as the App. */
  app: {
    id: string;
    privateKey: string;
    clientId: string;
    clientSecret: string;
    code: string;
    /** Where a sign-in leads back, as the App's settings say. */
    callbackUrl: string;
  };
  installationId: number;
  repositories: GitHubRepository[];
  /** The hour's requests are used up: the next ones are refused with 403. */
  limitRate: (requests?: number) => void;
};

type Env = { Bindings: HttpBindings; Variables: { isApp: boolean } };
type Rows = readonly LooseRecord[];

const MAX_BODY_CHARS = 65_536;

export async function startGitHub(company: Company): Promise<GitHubService> {
  const login = company.name.toLowerCase().replace(/\W+/g, '');
  const { privateKey } = generateKeyPairSync('rsa', { modulusLength: 2048 });
  const token = `github_pat_${login}0123456789`;
  const installationId = 61_204_417;
  const credentials = {
    id: '204417',
    privateKey: String(privateKey.export({ type: 'pkcs1', format: 'pem' })),
    clientId: 'Iv1.lanternrow',
    clientSecret: 'github-secret',
    code: 'github-code',
    callbackUrl: '',
  };
  const userToken = `ghu_${login}`;
  const installationTokens = new Set<string>();
  const repositories = company.apps.map((app) => repositoryOf(app, login));
  const account = { login, id: 8_520_441, type: 'Organization' };
  const installation = { id: installationId, app_id: Number(credentials.id), account };
  let refusals = 0;

  const api = new Hono<Env>();
  api.use(async (c, next) => {
    if (refusals > 0) {
      refusals -= 1;
      c.header('x-ratelimit-remaining', '0');
      c.header('x-ratelimit-reset', String(Math.ceil(Date.now() / 1000) + 1800));
      return refuse(c, 403, 'API rate limit exceeded for user ID 8520441.');
    }
    const given = c.req.header('authorization')?.replace(/^(Bearer|token) /i, '') ?? '';
    const isApp = given.split('.').length === 3;
    const isKnown = isApp
      ? await isSignedByApp(given)
      : given === token || given === userToken || installationTokens.has(given);
    if (!isKnown) {
      return refuse(c, 401, isApp ? 'A JSON web token could not be decoded' : 'Bad credentials');
    }
    c.set('isApp', isApp);
    return next();
  });

  async function isSignedByApp(assertion: string): Promise<boolean> {
    try {
      const { payload } = await jwtVerify(assertion, createPublicKey(privateKey), {
        algorithms: ['RS256'],
        issuer: credentials.id,
      });
      // Ten minutes at most.
      return Number(payload.exp) - Date.now() / 1000 <= 600;
    } catch {
      return false;
    }
  }

  api.use('/app/*', async (c, next) =>
    c.var.isApp ? next() : refuse(c, 401, 'A JSON web token could not be decoded'),
  );
  api.get('/app/installations/:id', (c) =>
    Number(c.req.param('id')) === installationId ? c.json(installation) : notFound(c),
  );
  api.post('/app/installations/:id/access_tokens', (c) => {
    if (Number(c.req.param('id')) !== installationId) return notFound(c);
    const granted = `ghs_${randomUUID()}`;
    installationTokens.add(granted);
    const expires_at = new Date(Date.now() + 3_600_000).toISOString().replace(/\.\d+Z/, 'Z');
    return c.json({ token: granted, expires_at, permissions: { issues: 'write' } }, 201);
  });
  api.get('/user', (c) => c.json({ login: 'mayaholm', id: 7_004_417, type: 'User' }));
  api.get('/user/installations', (c) =>
    c.json({ total_count: 1, installations: [{ ...installation }] }),
  );
  api.get('/user/repos', (c) => page(c, repositories.map(repositoryRecord)));
  api.get('/installation/repositories', (c) => {
    const rows = repositories.map(repositoryRecord);
    return page(c, rows, (repos) => ({ total_count: rows.length, repositories: repos }));
  });

  const inRepository =
    (answer: (c: Context<Env>, repository: GitHubRepository) => Response | Promise<Response>) =>
    (c: Context<Env>) => {
      const { owner, repo } = c.req.param() as { owner: string; repo: string };
      const asked = `${owner}/${repo}`.toLowerCase();
      const found = repositories.find((one) => `${one.owner}/${one.name}` === asked);
      return found ? answer(c, found) : notFound(c);
    };
  api.get(
    '/repos/:owner/:repo',
    inRepository((c, repository) => c.json(repositoryRecord(repository))),
  );
  api.get(
    '/repos/:owner/:repo/installation',
    inRepository((c) => c.json(installation)),
  );
  api.get(
    '/repos/:owner/:repo/issues',
    inRepository((c, repository) =>
      page(c, repository.issues.toReversed().map(issueRecord(repository))),
    ),
  );
  api.post(
    '/repos/:owner/:repo/issues',
    inRepository(async (c, repository) => {
      const { title, body, labels } = fieldsOf(await c.req.json());
      if (typeof title !== 'string' || !title.trim()) return invalid(c, 'title', 'missing_field');
      if (String(body ?? '').length > MAX_BODY_CHARS) {
        return invalid(
          c,
          'body',
          'custom',
          `body is too long (maximum is ${MAX_BODY_CHARS} characters)`,
        );
      }
      const issue: GitHubIssue = {
        number: repository.issues.length + 1,
        title,
        body: body ? String(body) : null,
        labels: asArray(labels).map(String),
        createdAt: new Date().toISOString(),
        isPullRequest: false,
      };
      repository.issues.push(issue);
      return c.json(issueRecord(repository)(issue), 201);
    }),
  );
  api.get(
    '/repos/:owner/:repo/releases',
    inRepository((c, repository) => page(c, releasesOf(company, repository))),
  );
  api.get(
    '/repos/:owner/:repo/contents/:path{.+}',
    inRepository((c, { files }) => contents(c, files, c.req.param('path') ?? '')),
  );
  api.notFound(notFound);

  const web = new Hono<Env>();
  // As if the owner had picked an account: nobody has signed in by that.
  web.get('/apps/:slug/installations/new', (c) => {
    const back = new URL(credentials.callbackUrl);
    const { state = '' } = c.req.query();
    const picked = { installation_id: String(installationId), setup_action: 'install', state };
    back.search = new URLSearchParams(picked).toString();
    return c.redirect(back.href);
  });
  web.get('/login/oauth/authorize', (c) => consentPage(c, { service: 'GitHub', ...credentials }));
  web.post('/login/oauth/access_token', async (c) => {
    const asked = fieldsOf(await c.req.json());
    const isRight =
      asked.client_id === credentials.clientId &&
      asked.client_secret === credentials.clientSecret &&
      asked.code === credentials.code;
    return c.json(
      isRight
        ? { access_token: userToken, token_type: 'bearer', scope: '' }
        : {
            error: 'bad_verification_code',
            error_description: 'The code is incorrect or expired.',
          },
    );
  });

  const all = new Hono<Env>().route('/web', web).route('/', api);
  const service = await startService(all, (status) => ({
    message: status === 403 ? 'You have exceeded a secondary rate limit.' : 'Server Error',
    documentation_url: DOCUMENTATION,
    status: String(status),
  }));
  return {
    ...service,
    variables: addressVariables({
      github: service.address,
      'github-web': `${service.address}/web`,
    }),
    token,
    app: credentials,
    installationId,
    repositories,
    limitRate: (requests = 1) => {
      refusals = requests;
    },
  };
}

const DOCUMENTATION = 'https://docs.github.com/rest';

const refuse = (
  c: Context,
  status: ContentfulStatusCode,
  message: string,
  more: LooseRecord = {},
) => c.json({ message, ...more, documentation_url: DOCUMENTATION, status: String(status) }, status);

const notFound = (c: Context) => refuse(c, 404, 'Not Found');

const invalid = (c: Context, field: string, code: string, message?: string) =>
  refuse(c, 422, 'Validation Failed', {
    errors: [{ resource: 'Issue', code, field, ...(message && { message }) }],
  });

/** Thirty a page, a hundred at most; the header names the next one. */
function page(c: Context, rows: Rows, wrap: (rows: Rows) => unknown = (found) => found): Response {
  const size = Math.min(Number(c.req.query('per_page') ?? 30), 100);
  const number = Number(c.req.query('page') ?? 1);
  if (rows.length > number * size) {
    const next = new URL(c.req.url);
    next.searchParams.set('page', String(number + 1));
    c.header('link', `<${next}>; rel="next"`);
  }
  return c.json(wrap(rows.slice((number - 1) * size, number * size)) as LooseRecord);
}

function repositoryOf(app: CompanyApp, owner: string): GitHubRepository {
  const name = app.name.toLowerCase().replaceAll(' ', '-');
  const manifest = {
    name,
    dependencies: { expo: '^54.0.0', 'react-native': '0.81.4', 'react-native-purchases': '^9.0.0' },
  };
  const issue = (number: number, title: string, isPullRequest: boolean): GitHubIssue => ({
    number,
    title,
    body: null,
    labels: [],
    createdAt: new Date(Date.now() - (10 - number) * 86_400_000).toISOString(),
    isPullRequest,
  });
  return {
    id: 910_000 + app.index,
    owner,
    name,
    app,
    files: {
      'package.json': JSON.stringify(manifest, null, 2),
      'README.md': `# ${app.name}\n\n${app.subtitle}.\n`,
      'app/index.tsx': 'export default function Home() {\n  return null;\n}\n',
      'stores/settings-store.ts': 'export {};\n',
    },
    // Pull requests stand among the issues.
    issues: [issue(1, 'Widget shows yesterday', false), issue(2, 'Fix the widget', true)],
  };
}

const addressOf = ({ owner, name }: GitHubRepository) => `https://github.com/${owner}/${name}`;

function repositoryRecord(repository: GitHubRepository): LooseRecord {
  const { id, owner, name } = repository;
  return {
    id,
    name,
    full_name: `${owner}/${name}`,
    private: true,
    owner: { login: owner, type: 'Organization' },
    html_url: addressOf(repository),
    default_branch: 'main',
    has_issues: true,
    permissions: { admin: true, push: true, pull: true },
  };
}

const issueRecord =
  (repository: GitHubRepository) =>
  ({ number, title, body, labels, createdAt, isPullRequest }: GitHubIssue): LooseRecord => ({
    id: repository.id * 1000 + number,
    number,
    title,
    body,
    state: 'open',
    labels: labels.map((name) => ({ name })),
    html_url: `${addressOf(repository)}/${isPullRequest ? 'pull' : 'issues'}/${number}`,
    created_at: createdAt,
    updated_at: createdAt,
    ...(isPullRequest && { pull_request: { html_url: `${addressOf(repository)}/pull/${number}` } }),
  });

/** One every four weeks, newest first; the first is a draft. */
function releasesOf(company: Company, repository: GitHubRepository): Rows {
  return Array.from({ length: 6 }, (_, place) => {
    const tag = `v${repository.app.version.replace(/\.\d+$/, '')}.${5 - place}`;
    const day = addDays(company.lastDay, -28 * place - 3);
    return {
      id: repository.id * 100 + place,
      tag_name: tag,
      name: tag,
      target_commitish: 'main',
      draft: place === 0,
      prerelease: false,
      body: '- Faster start\n- The widget shows today again',
      html_url: `${addressOf(repository)}/releases/tag/${tag}`,
      published_at: place === 0 ? null : `${day}T10:00:00Z`,
    };
  });
}

function contents(c: Context, files: Record<string, string>, path: string): Response {
  const text = files[path];
  if (text !== undefined) {
    const content = Buffer.from(text).toString('base64').replace(/.{60}/g, '$&\n');
    return c.json({
      type: 'file',
      encoding: 'base64',
      name: path.split('/').at(-1),
      path,
      content,
    });
  }
  const names = Object.keys(files).flatMap((file) =>
    file.startsWith(`${path}/`) ? [file.slice(path.length + 1).split('/')] : [],
  );
  if (names.length === 0) return notFound(c);
  const entries = new Map(
    names.map(([name = '', ...deeper]) => [
      name,
      { type: deeper.length > 0 ? 'dir' : 'file', name, path: `${path}/${name}` },
    ]),
  );
  return c.json([...entries.values()]);
}
