/** Which version of an app its texts belong to: the one in the store, or the one that comes next. */

import { AppStoreConnectError } from '../client/error.ts';
import type { AscResource } from '../client/request.ts';
import {
  createAppVersion,
  listAppInfos,
  listAppVersions,
  listEveryPage,
} from '../client/resources.ts';
import type { AscCredentials } from '../client/token.ts';

/** Of versions and of app information alike. */
const EDITABLE_STATES: ReadonlySet<unknown> = new Set([
  'PREPARE_FOR_SUBMISSION',
  'READY_FOR_REVIEW',
  'DEVELOPER_REJECTED',
  'REJECTED',
  'METADATA_REJECTED',
  'INVALID_BINARY',
]);

/** What was taken off the store still has the texts that it had there. */
const LIVE_STATES: ReadonlySet<unknown> = new Set([
  'READY_FOR_SALE',
  'READY_FOR_DISTRIBUTION',
  'PREORDER_READY_FOR_SALE',
  'DEVELOPER_REMOVED_FROM_SALE',
  'REMOVED_FROM_SALE',
]);

const REPLACED = 'REPLACED_WITH_NEW_VERSION';

/** App information has the newer name for its state, versions the older. */
const stateOf = ({ attributes }: AscResource) => attributes?.state ?? attributes?.appStoreState;
const isEditable = (resource: AscResource) => EDITABLE_STATES.has(stateOf(resource));
const isLive = (resource: AscResource) => LIVE_STATES.has(stateOf(resource));

/** In preparation, in review, or approved and not released yet. */
const isNext = (resource: AscResource) => !isLive(resource) && stateOf(resource) !== REPLACED;

export async function iosVersionsOf(key: AscCredentials, appId: string) {
  const versions = await listEveryPage((cursor) =>
    listAppVersions(key, appId, { platform: 'IOS', limit: 200, cursor }),
  );
  const editable = versions.filter(isEditable);
  return {
    versions,
    editable:
      editable.find((version) => stateOf(version) === 'PREPARE_FOR_SUBMISSION') ?? editable[0],
    live: versions.find(isLive),
    next: versions.find(isNext),
  };
}

/** Of an app with a version in preparation there are two; the first is often the live one. */
export async function appInfosOf(key: AscCredentials, appId: string) {
  const { data: infos = [] } = await listAppInfos(key, appId);
  return {
    editable: infos.find(isEditable),
    live: infos.find(isLive),
    next: infos.find(isNext),
  };
}

const REFUSED = 'App Review has refused it, so see why in App Store Connect and submit it again';
const IN_REVIEW = 'it is in review';

const NEXT_STEPS: Readonly<Record<string, string>> = {
  REJECTED: REFUSED,
  METADATA_REJECTED: REFUSED,
  INVALID_BINARY: 'Apple found its build invalid, so upload another and submit it again',
  WAITING_FOR_REVIEW: IN_REVIEW,
  IN_REVIEW,
  ACCEPTED: IN_REVIEW,
  PENDING_DEVELOPER_RELEASE: 'App Review has passed it, so release it in App Store Connect',
  PENDING_APPLE_RELEASE: 'App Review has passed it, and Apple releases it',
  PROCESSING_FOR_APP_STORE: 'Apple is releasing it',
  PROCESSING_FOR_DISTRIBUTION: 'Apple is releasing it',
};

/** What keeps a version from the store: ends a sentence that names it. */
export const nextStepOf = (version: AscResource): string =>
  NEXT_STEPS[String(stateOf(version))] ?? 'submit it in App Store Connect';

export const versionStringOf = ({ attributes }: AscResource): string =>
  String(attributes?.versionString ?? '');

/** One step after the greatest; what doesn't read as a version counts for nothing. */
export function nextAscVersionString(versions: readonly string[]): string {
  const parsed = versions
    .filter((version) => /^\d+(\.\d+)*$/.test(version))
    .map((version) => version.split('.').map(Number));
  const [greatest] = parsed.sort(descending);
  if (!greatest) return '1.0';
  const [major = 0, minor = 0, patch, ...rest] = greatest;
  return (patch === undefined ? [major, minor + 1] : [major, minor, patch + 1, ...rest]).join('.');
}

function descending(one: readonly number[], other: readonly number[]): number {
  const length = Math.max(one.length, other.length);
  for (let place = 0; place < length; place += 1) {
    const difference = (other[place] ?? 0) - (one[place] ?? 0);
    if (difference !== 0) return difference;
  }
  return 0;
}

type EditableVersion = { id: string; versionString: string; isCreated: boolean };

export async function createIosVersion(
  key: AscCredentials,
  appId: string,
  versionString: string,
): Promise<string> {
  const { data } = await createAppVersion(key, { appId, versionString, platform: 'IOS' });
  if (data?.id) return data.id;
  const message = 'Version was created but no version id was returned.';
  throw new AppStoreConnectError(502, 'ASC_VERSION_NO_ID', message);
}

/** Why neither texts nor a further version are taken. Null where one can be prepared. */
export function lockOf({
  next,
  editable,
}: Pick<Awaited<ReturnType<typeof iosVersionsOf>>, 'next' | 'editable'>) {
  if (!next || editable) return null;
  const message = `Version ${versionStringOf(next)} is in review or waits for its release, and App Store Connect takes no new texts until it is out. To change them now, take it back from review there.`;
  return new AppStoreConnectError(409, 'ASC_VERSION_LOCKED', message);
}

/** The version in preparation, or a new one. */
export async function ensureEditableAscVersion(
  key: AscCredentials,
  appId: string,
): Promise<EditableVersion> {
  const { versions, editable, next } = await iosVersionsOf(key, appId);
  const lock = lockOf({ next, editable });
  if (lock) throw lock;
  if (editable) {
    return { id: editable.id, versionString: versionStringOf(editable), isCreated: false };
  }
  const versionString = nextAscVersionString(versions.map(versionStringOf));
  return { id: await createIosVersion(key, appId, versionString), versionString, isCreated: true };
}
