/** DataForSEO: search results and keyword figures, paid for by the owner's own account. */

import { ISO_COUNTRIES } from '#common/iso-countries.ts';
import { asArray, asText, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { ServiceError } from '#common/service-error.ts';
import { getStorefront } from '#common/storefronts.ts';
import { DAY_MS } from '#common/times.ts';
import { askedOnce, type RequestFailure, requestJson } from '#node/request.ts';
import { cache } from '#server/cache.ts';

export type DataForSeoAuth = { login: string; password: string };

type TaskAnswer = { results: unknown[]; costMicros: number };

/** A search of 100 results takes up to a quarter of a minute, and longer when Google is slow. */
const DEFAULT_TIMEOUT_MS = 90_000;
const READ_TIMEOUT_MS = 15_000;

const TASK_OK = 20_000;
const TASK_OK_NO_RESULTS = 40_102;
const SEARCH_ENGINE_FAILED = 40_101;
/** In a minute, and at once. */
const TOO_MANY_REQUESTS: readonly number[] = [40_202, 40_209];
const OUT_OF_CREDIT: readonly number[] = [402, 40_200, 40_210];

/** No login is saved. */
export class ProviderUnavailableError extends Error {
  override name = 'ProviderUnavailableError';
}

export class ProviderRequestError extends ServiceError {
  /** Failed tasks are billed too. */
  readonly costMicros: number;

  constructor(message: string, failure: Partial<RequestFailure> & { costMicros?: number }) {
    super('DataForSEO', failure.status ?? null, 'DATAFORSEO_FAILED', message, failure);
    this.costMicros = failure.costMicros ?? 0;
  }
}

const authorization = ({ login, password }: DataForSeoAuth) => ({
  Authorization: `Basic ${Buffer.from(`${login}:${password}`).toString('base64')}`,
});

/** Sends one task. It is paid for, so only a refusal for too many requests is repeated. */
export async function dfsPost(
  path: string,
  task: LooseRecord,
  auth: DataForSeoAuth,
  timeoutMs = DEFAULT_TIMEOUT_MS,
): Promise<TaskAnswer> {
  if (!auth.login.trim() || !auth.password.trim()) {
    throw new ProviderUnavailableError(
      'No DataForSEO credentials — add your key in Settings → Connections.',
    );
  }
  const answer = await requestJson('dataforseo', path, {
    ...askedOnce,
    method: 'POST',
    headers: authorization(auth),
    body: [task],
    timeoutMs,
    kindOf: (reply) => (TOO_MANY_REQUESTS.includes(codeOf(firstTask(reply))) ? 'rate_limit' : null),
    toError: requestErrorOf,
  });
  const costMicros = Math.round((Number(answer.cost) || 0) * 1_000_000);
  return { results: resultsOf(answer, costMicros), costMicros };
}

/** Of the one task; what became of it is said in its own code. */
function resultsOf(answer: LooseRecord, costMicros = 0): unknown[] {
  const found = firstTask(answer);
  if (!found) {
    const said = `${codeOf(answer)}: ${asText(answer.status_message) ?? ''}`;
    throw new ProviderRequestError(`No task returned (${said})`, { status: 502, costMicros });
  }
  const code = codeOf(found);
  if (OUT_OF_CREDIT.includes(code)) throw outOfCredit({ status: code });
  if (code !== TASK_OK && code !== TASK_OK_NO_RESULTS) {
    // Google itself or the provider is in trouble: the same task may succeed later.
    const kind = code === SEARCH_ENGINE_FAILED || code >= 50_000 ? 'unavailable' : 'rejected';
    throw new ProviderRequestError(taskMessage(found), { status: code, kind, costMicros });
  }
  return asArray(found.result);
}

const outOfCredit = (failure: Partial<RequestFailure>) =>
  new ProviderRequestError(
    'Your DataForSEO account has no credit left. Add some there, then try again.',
    { ...failure, kind: 'forbidden' },
  );

/** The login was refused or the credit is spent: no other task would be done either. */
export const refusesAccount = (error: unknown): boolean =>
  error instanceof ProviderRequestError &&
  (error.kind === 'auth' || OUT_OF_CREDIT.includes(error.status ?? 0));

/** Reads what costs nothing, such as the account and the lists of what can be asked. */
export async function dfsGet(path: string, auth: DataForSeoAuth): Promise<unknown[]> {
  if (!auth.login.trim() || !auth.password.trim()) {
    throw new ProviderUnavailableError('No DataForSEO credentials.');
  }
  const answer = await requestJson('dataforseo', path, {
    headers: authorization(auth),
    timeoutMs: READ_TIMEOUT_MS,
    toError: (failure) =>
      failure.status === 401
        ? new ProviderRequestError('Invalid DataForSEO login or password.', failure)
        : requestErrorOf(failure),
  });
  return resultsOf(answer);
}

/** In US dollars; null when the account doesn't say. */
export async function fetchAccountBalance(auth: DataForSeoAuth): Promise<number | null> {
  const [account] = await dfsGet('/v3/appendix/user_data', auth);
  const { balance } = fieldsOf(fieldsOf(account).money);
  return typeof balance === 'number' ? balance : null;
}

function firstTask(answer: LooseRecord): LooseRecord | null {
  const [task] = asArray(answer.tasks);
  return task ? fieldsOf(task) : null;
}

const codeOf = (record: LooseRecord | null): number => Number(record?.status_code) || 0;

const taskMessage = (task: LooseRecord) =>
  `${codeOf(task)}: ${asText(task.status_message) ?? 'The task failed.'}`;

function requestErrorOf(failure: RequestFailure): ProviderRequestError {
  const { status, body, text, message, kind } = failure;
  const task = body && firstTask(body);
  if (status === null) return new ProviderRequestError(`Request failed: ${message}`, failure);
  if (kind === 'intercepted') return new ProviderRequestError('Invalid JSON response', failure);
  if (OUT_OF_CREDIT.includes(status)) return outOfCredit(failure);
  if (status === 401) {
    const sentence = 'DataForSEO refuses your login. Save it anew in Settings → Connections.';
    return new ProviderRequestError(sentence, failure);
  }
  if (status === 200 && task) return new ProviderRequestError(taskMessage(task), failure);
  const said = asText(body?.status_message) ?? text;
  return new ProviderRequestError(`HTTP ${status}: ${said.slice(0, 300)}`, failure);
}

// Codes

/** Google's own codes of countries follow the standard's numbers. */
function resolveLocationCode(country: string): number {
  const found = ISO_COUNTRIES.find(({ alpha2 }) => alpha2 === country.toUpperCase());
  if (!found) throw new Error(`DataForSEO knows no country "${country}".`);
  return 2000 + Number(found.numeric);
}

const LANGUAGES_TTL_MS = DAY_MS;

/** The languages that the provider knows in each country, by location code. */
const listedLanguages = (auth: DataForSeoAuth) =>
  cache.get('dataforseo-languages', LANGUAGES_TTL_MS, async () => {
    const locations = await dfsGet('/v3/dataforseo_labs/locations_and_languages', auth);
    return Object.fromEntries(
      locations
        .map(fieldsOf)
        .map(({ location_code: location, available_languages: languages }) => [
          String(location),
          asArray(languages).flatMap((language) => asText(fieldsOf(language).language_code) ?? []),
        ]),
    );
  });

/** Without it only pages of results can be asked for there, and what advertisers pay. */
export const hasSearchData = async (country: string, auth: DataForSeoAuth): Promise<boolean> =>
  resolveLocationCode(country) in (await listedLanguages(auth));

/**
 * It refuses languages that it doesn't list for a country, so another one gives way to the country's main
 * language. Some have a longer code there: "zh" is "zh-TW" in Taiwan.
 */
export function resolveLanguageCode(
  country: string,
  languageCode: string | null,
  listed: readonly string[],
): string {
  const main = getStorefront(country)?.language;
  const asked = languageCode?.trim().toLowerCase() || main || 'en';
  const inList = (language: string | undefined) =>
    listed.find((code) => code.toLowerCase() === language) ??
    listed.find((code) => code.split('-')[0] === language);
  return inList(asked) ?? inList(main) ?? listed[0] ?? asked;
}

/** Where people search, as every task about searches says it. */
export async function marketFields(
  { country, languageCode }: { country: string; languageCode: string | null },
  auth: DataForSeoAuth,
): Promise<{ location_code: number; language_code: string }> {
  const location = resolveLocationCode(country);
  const listed = (await listedLanguages(auth))[location] ?? [];
  const language = resolveLanguageCode(country, languageCode, listed);
  return { location_code: location, language_code: language };
}

export function resolveDeviceParams(device: string): { device: string; os: string } {
  return device === 'mobile' ? { device, os: 'ios' } : { device: 'desktop', os: 'windows' };
}
