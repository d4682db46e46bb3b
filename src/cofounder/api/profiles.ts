/** What the owner says about the company and its apps, and what agents are told of it. */

import type { companyRoutes } from '#common/api/company.ts';
import {
  type AppField,
  type AppProfile,
  type CompanyField,
  type CompanyProfile,
  type FieldValues,
  PROFILE_BUSINESS_MODELS,
  PROFILE_STAGES,
} from '#common/company-profile.ts';
import { errorMessage } from '#common/error-message.ts';
import type { LooseRecord } from '#common/loose-values.ts';
import { createLogger } from '#node/logger.ts';
import type { Handler } from '#server/api/area.ts';
import {
  isAppOfSeat,
  ownerOf,
  profileList,
  profileText,
  refuseMissing,
  refuseSeat,
} from '#server/api/requests.ts';
import { error, ok } from '#server/http.ts';
import { loadLibraryContext } from '../knowledge/documents.ts';
import { formatLibraryContextForContext } from '../knowledge/library-context.ts';
import { extractProfileFromDocument } from '../knowledge/profile-extraction.ts';
import {
  estimateContextTokens,
  formatCompanyContextForContext,
} from '../knowledge/profile-text.ts';
import {
  confirmAppProfile,
  confirmCompanyProfile as confirmCompany,
  isCompanyProfileEmpty,
  listAppProfiles,
  loadCompanyContext,
  getCompanyProfile as readCompany,
  upsertAppProfile,
  upsertCompanyProfile,
} from '../knowledge/profiles.ts';

const log = createLogger('cofounder:profiles');

type Readers<Field extends CompanyField | AppField> = {
  [Each in Field]: (value: unknown) => FieldValues<Field>[Each];
};

const text = (value: unknown) => profileText(value);
const list = (value: unknown) => profileList(value);

const COMPANY_READERS: Readers<CompanyField> = {
  companyName: (value) => profileText(value, 200),
  oneLiner: (value) => profileText(value, 400),
  website: (value) => profileText(value, 300),
  stage: text,
  teamSize: (value) => (typeof value === 'number' ? Math.max(Math.round(value), 0) : null),
  businessModel: text,
  primaryMarkets: (value) => profileList(value, 20, 8),
  mission: text,
  companyValues: list,
  icp: text,
  positioning: text,
  differentiators: list,
  brandVoice: text,
  constraints: list,
};

const APP_READERS: Readers<AppField> = {
  productOneLiner: (value) => profileText(value, 400),
  targetUser: text,
  coreJobs: list,
  monetization: text,
  pricingSummary: text,
  keyDifferentiators: list,
  knownWeaknesses: list,
  roadmapFocus: text,
  doNotTouch: list,
};

/** The members that the request has; null when it has none. */
function changesIn<Field extends CompanyField | AppField>(
  given: LooseRecord,
  readers: Readers<Field>,
): Partial<FieldValues<Field>> | null {
  const named = Object.keys(readers).filter((field) => given[field] !== undefined) as Field[];
  if (named.length === 0) return null;
  const values = named.map((field) => [field, readers[field](given[field])]);
  return Object.fromEntries(values);
}

const isDraft = (profile: CompanyProfile | AppProfile, rendered: string) =>
  !profile.confirmedAt && rendered !== '';

export const getCompanyProfile: Handler<typeof companyRoutes.getCompanyProfile> = async (c) => {
  const ownerEmail = ownerOf(c);
  const [company, profiles] = await Promise.all([
    readCompany(ownerEmail),
    listAppProfiles(ownerEmail),
  ]);
  const appProfiles = profiles.filter(({ appId }) => isAppOfSeat(c, appId));
  const needsReview =
    (company !== null &&
      isDraft(company, formatCompanyContextForContext({ company, app: null }))) ||
    appProfiles.some((app) => isDraft(app, formatCompanyContextForContext({ company: null, app })));
  return ok(c, { company, appProfiles, isEmpty: isCompanyProfileEmpty(company), needsReview });
};

export const updateCompanyProfile: Handler<typeof companyRoutes.updateCompanyProfile> = async (
  c,
  given,
) => {
  if (!isAppOfSeat(c, null)) return refuseSeat(c);
  const choices = { stage: PROFILE_STAGES, businessModel: PROFILE_BUSINESS_MODELS };
  for (const [name, values] of Object.entries(choices)) {
    const value = given[name as keyof typeof choices] ?? null;
    if (value !== null && !values.some((one) => one === value)) {
      return error(c, 'INVALID_PARAM', `${name} must be one of ${values.join(', ')}`, 400);
    }
  }
  const changes = changesIn(given, COMPANY_READERS);
  if (!changes) return refuseMissing(c, 'no recognised fields to update');
  return ok(c, { company: await upsertCompanyProfile(ownerOf(c), changes) });
};

export const updateAppProfile: Handler<typeof companyRoutes.updateAppProfile> = async (
  c,
  { appId: asked, ...given },
) => {
  const appId = String(asked);
  if (!isAppOfSeat(c, appId)) return refuseSeat(c);
  const changes = changesIn(given, APP_READERS);
  if (!changes) return refuseMissing(c, 'no recognised fields to update');
  return ok(c, { appProfile: await upsertAppProfile(ownerOf(c), appId, changes) });
};

export const confirmCompanyProfile: Handler<typeof companyRoutes.confirmCompanyProfile> = async (
  c,
  given,
) => {
  const ownerEmail = ownerOf(c);
  const appIds = profileList(given.appIds, Number.POSITIVE_INFINITY, 60);
  if (![null, ...appIds].every((appId) => isAppOfSeat(c, appId))) return refuseSeat(c);
  await Promise.all([
    confirmCompany(ownerEmail),
    ...appIds.map((appId) => confirmAppProfile(ownerEmail, appId)),
  ]);
  return ok(c, { confirmed: true, appIds });
};

export const extractCompanyProfile: Handler<typeof companyRoutes.extractCompanyProfile> = async (
  c,
  given,
) => {
  if (!isAppOfSeat(c, null)) return refuseSeat(c);
  const appId = profileText(given.appId, 120);
  try {
    return ok(c, await extractProfileFromDocument({ ownerEmail: ownerOf(c), appId }));
  } catch (failure) {
    log.warn('extraction failed', failure);
    return error(c, 'EXTRACTION_FAILED', errorMessage(failure) || 'extraction failed', 500);
  }
};

export const previewCompanyContext: Handler<typeof companyRoutes.previewCompanyContext> = async (
  c,
  given,
) => {
  const appId = profileText(given.appId);
  if (!appId) return refuseMissing(c, 'appId is required');
  if (!isAppOfSeat(c, appId)) return refuseSeat(c);
  const ownerEmail = ownerOf(c);
  const [profiles, library] = await Promise.all([
    loadCompanyContext(ownerEmail, appId),
    loadLibraryContext(ownerEmail, appId),
  ]);
  const profileBlock = formatCompanyContextForContext(profiles);
  const libraryBlock = formatLibraryContextForContext(library);
  const rendered = profileBlock + libraryBlock;
  return ok(c, {
    appId,
    rendered,
    estimatedTokens: estimateContextTokens(rendered),
    profileTokens: estimateContextTokens(profileBlock),
    libraryTokens: estimateContextTokens(libraryBlock),
    alwaysInjectPaths: library.alwaysInject.map(({ path }) => path),
    isEmpty: rendered === '',
  });
};
