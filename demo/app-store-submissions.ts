/** How a version is handed in for App Review, and what App Store Connect finds missing in it first. */

import { type Context, Hono } from 'hono';
import { refuse } from './app-store-errors.ts';
import type { Reference, Resource, ResourceStore } from './app-store-resources.ts';

/** By the record that holds them. An app's first version has nothing that would be new. */
const REQUIRED = {
  appInfoLocalizations: ['name', 'privacyPolicyUrl'],
  appStoreVersionLocalizations: ['description', 'keywords', 'supportUrl', 'whatsNew'],
};

type Submitted = {
  data: {
    attributes?: { submitted?: boolean };
    relationships?: Record<string, { data: Reference }>;
  };
};

const ofApp = (resource: Resource) => resource.relationships.app?.data;

/** Three requests hand a version in: a submission, the version as its item, and that it is complete. */
export function submissionRoutes(resources: ResourceStore): Hono {
  const routes = new Hono();
  const related = async (c: Context, name: string) => {
    const { data }: Submitted = await c.req.json();
    const reference = data.relationships?.[name]?.data;
    return reference && resources.get(reference.type, reference.id);
  };
  routes.post('/reviewSubmissions', async (c) => {
    const app = await related(c, 'app');
    if (!app) return refuse(c, 409);
    const isOpen = resources
      .childrenOf(app, 'reviewSubmissions')
      .some(({ attributes }) => attributes.state === 'READY_FOR_REVIEW');
    if (isOpen) return refuse(c, 409, 'There is an open review submission for this app already.');
    const attributes = { platform: 'IOS', state: 'READY_FOR_REVIEW' };
    return c.json({ data: resources.add('reviewSubmissions', attributes, app) }, 201);
  });
  routes.post('/reviewSubmissionItems', async (c) => {
    const submission = await related(c, 'reviewSubmission');
    const version = await related(c, 'appStoreVersion');
    if (!submission || !version) return refuse(c, 409);
    const missing = missingIn(resources, version);
    if (missing.length > 0) {
      return refuse(c, 409, `The version is not in a valid state. ${missing.join(' ')}`);
    }
    const attributes = { state: 'READY_FOR_REVIEW', versionId: version.id };
    return c.json({ data: resources.add('reviewSubmissionItems', attributes, submission) }, 201);
  });
  routes.patch('/reviewSubmissions/:id', async (c) => {
    const submission = resources.get('reviewSubmissions', c.req.param('id'));
    const { data }: Submitted = await c.req.json();
    const [item] = submission ? resources.childrenOf(submission, 'reviewSubmissionItems') : [];
    const version = item && resources.get('appStoreVersions', String(item.attributes.versionId));
    if (!submission || !version || !data.attributes?.submitted) return refuse(c, 409);
    const state = 'WAITING_FOR_REVIEW';
    for (const one of [submission, item]) one.attributes.state = state;
    version.attributes.appStoreState = state;
    const info = nextInfoOf(resources, version);
    if (info) Object.assign(info.attributes, { state, appStoreState: state });
    return c.json({ data: submission });
  });
  return routes;
}

function nextInfoOf(resources: ResourceStore, version: Resource): Resource | undefined {
  const app = ofApp(version);
  const infos = app ? resources.childrenOf(app, 'appInfos') : [];
  return infos.find(({ attributes }) => attributes.appStoreState === 'PREPARE_FOR_SUBMISSION');
}

/** A sentence for each text that App Review can't do without. */
function missingIn(resources: ResourceStore, version: Resource): string[] {
  const info = nextInfoOf(resources, version);
  const app = ofApp(version);
  if (!info || !app) return ['There is no app information for it.'];
  const isFirst = resources.childrenOf(app, 'appStoreVersions').length === 1;
  const ofInfo = resources.childrenOf(info, 'appInfoLocalizations');
  const ofVersion = resources.childrenOf(version, 'appStoreVersionLocalizations');
  const missing = (all: Resource[], required: readonly string[]) =>
    all.flatMap(({ attributes }) =>
      required
        .filter((name) => !attributes[name] && !(isFirst && name === 'whatsNew'))
        .map((name) => `You must provide a value for '${name}' in ${attributes.locale}.`),
    );
  const localesOf = (all: Resource[]) => new Set(all.map(({ attributes }) => attributes.locale));
  const unmatched = localesOf(ofInfo).symmetricDifference(localesOf(ofVersion));
  return [
    ...missing(ofInfo, REQUIRED.appInfoLocalizations),
    ...missing(ofVersion, REQUIRED.appStoreVersionLocalizations),
    ...[...unmatched].map((locale) => `${locale} must be in both version and app information.`),
  ];
}
