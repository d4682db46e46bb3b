/**
 * An app's versions with their texts, as App Store Connect guards them: what is in the store stays as it
 * is, and one further version at a time can be prepared.
 */

import type { Attributes, Reference, Resource, ResourceStore } from './app-store-resources.ts';
import type { CompanyApp } from './company.ts';

const LIVE = { appStoreState: 'READY_FOR_SALE', state: 'READY_FOR_DISTRIBUTION' };
const IN_PREPARATION = { appStoreState: 'PREPARE_FOR_SUBMISSION', state: 'PREPARE_FOR_SUBMISSION' };

const isIn =
  ({ appStoreState }: typeof LIVE) =>
  ({ attributes }: Resource) =>
    attributes.appStoreState === appStoreState;
const isLive = isIn(LIVE);
const isReplaced = ({ attributes }: Resource) =>
  attributes.appStoreState === 'REPLACED_WITH_NEW_VERSION';
/** App Review's refusal opens it again. */
const isInPreparation = (resource: Resource) =>
  isIn(IN_PREPARATION)(resource) || resource.attributes.appStoreState === 'REJECTED';

type Texts = { info: Attributes; version: Attributes };

/** In the store, with what both its pages say. */
export function addLiveVersion(
  resources: ResourceStore,
  app: Resource,
  version: { versionString: string; createdDate: string },
  { info, version: texts }: Texts,
): void {
  const appInfo = resources.add('appInfos', { ...LIVE }, app);
  resources.add('appInfoLocalizations', info, appInfo);
  const appStoreVersion = resources.add(
    'appStoreVersions',
    {
      platform: 'IOS',
      appStoreState: LIVE.appStoreState,
      releaseType: 'AFTER_APPROVAL',
      earliestReleaseDate: null,
      ...version,
    },
    app,
  );
  resources.add('appStoreVersionLocalizations', texts, appStoreVersion);
}

/** Begins with the texts of the live version, of which it has copies of its own. */
export function prepareVersion(resources: ResourceStore, app: Reference, version: Resource): void {
  const [live] = resources.childrenOf(app, 'appStoreVersions').filter(isLive);
  const [liveInfo] = resources.childrenOf(app, 'appInfos').filter(isLive);
  const copy = (type: string, from: Resource | undefined, to: Resource, changed: Attributes) => {
    for (const { attributes } of from ? resources.childrenOf(from, type) : []) {
      resources.add(type, { ...attributes, ...changed }, to);
    }
  };
  const appInfo = resources.add('appInfos', { ...IN_PREPARATION }, app);
  copy('appInfoLocalizations', liveInfo, appInfo, {});
  copy('appStoreVersionLocalizations', live, version, { whatsNew: null });
}

/** The owner has begun the next version, and hasn't told anybody of its subtitle yet. */
export function addNextVersion(
  resources: ResourceStore,
  app: Resource,
  { version, subtitle }: CompanyApp,
): void {
  const [major = 1, minor = 0] = version.split('.').map(Number);
  const attributes = {
    platform: 'IOS',
    appStoreState: IN_PREPARATION.appStoreState,
    versionString: `${major}.${minor + 1}.0`,
  };
  prepareVersion(resources, app, resources.add('appStoreVersions', attributes, app));
  const info = resources.childrenOf(app, 'appInfos').find((one) => !isLive(one));
  const [texts] = info ? resources.childrenOf(info, 'appInfoLocalizations') : [];
  if (texts) texts.attributes.subtitle = `Soon: ${subtitle}`.slice(0, 30);
}

/** What a new resource of these types can't be without. */
const REQUIRED: Record<string, readonly string[]> = {
  appStoreVersions: ['platform', 'versionString'],
  appInfoLocalizations: ['locale', 'name'],
  appStoreVersionLocalizations: ['locale'],
  appStoreVersionExperiments: ['name', 'platform', 'trafficProportion'],
  appStoreVersionExperimentTreatments: ['name'],
  appScreenshots: ['fileName', 'fileSize'],
};

const MAX_CHARS: Record<string, number> = {
  name: 30,
  subtitle: 30,
  keywords: 100,
  promotionalText: 170,
  description: 4000,
  whatsNew: 4000,
};

type Write = {
  type: string;
  attributes: Attributes;
  parent: Resource | undefined;
  /** Left out for a new one. */
  changed?: Resource;
};

/** Null for what the service does. */
export function refusalOf(
  resources: ResourceStore,
  { type, attributes, parent, changed }: Write,
): string | null {
  const names = Object.keys(attributes);
  const missing = changed ? undefined : REQUIRED[type]?.find((name) => !names.includes(name));
  if (missing) return `You must provide a value for the attribute '${missing}' with this request`;
  if (changed && names.includes('locale')) {
    return "The attribute 'locale' can not be included in a 'UPDATE' request.";
  }
  const isOfApp = type === 'appInfoLocalizations';
  const isOfVersion = type === 'appStoreVersionLocalizations';
  const tooLong = names.find((name) => {
    const maxChars = MAX_CHARS[name];
    return maxChars !== undefined && String(attributes[name]).length > maxChars;
  });
  if ((isOfApp || isOfVersion) && tooLong) {
    return `The field '${tooLong}' is too long: the maximum is ${MAX_CHARS[tooLong]} characters.`;
  }
  if (isOfApp && parent && !isInPreparation(parent)) {
    return `The field '${names.at(-1)}' can not be modified in the current state.`;
  }
  if (isOfVersion && parent && !isInPreparation(parent)) {
    const locked = names.find((name) => name !== 'promotionalText');
    if (locked) return `Attribute '${locked}' cannot be edited at this time`;
  }
  if (type === 'appStoreVersions' && parent && !changed) {
    const versions = resources.childrenOf(parent, type);
    if (!versions.every((version) => isLive(version) || isReplaced(version))) {
      return 'You cannot create a new version of the App in the current state.';
    }
  }
  if (attributes.started && changed?.attributes.state !== 'APPROVED') {
    return 'The experiment can only be started after App Review has approved it.';
  }
  return null;
}
