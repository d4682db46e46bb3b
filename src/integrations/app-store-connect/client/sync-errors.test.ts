import { expect, test } from 'vitest';
import { classifyAscAccessError } from './access.ts';
import { AppStoreConnectError } from './error.ts';
import {
  ASC_ANALYTICS_REQUEST_FORBIDDEN_CODE,
  ASC_ANALYTICS_REQUEST_FORBIDDEN_MESSAGE,
  ASC_API_KEY_SCOPE_USER_MESSAGE,
  ASC_VENDOR_NUMBER_USER_MESSAGE,
  FX_SYNC_USER_MESSAGE,
  formatAscSyncErrorForUser,
  isAscRoleGap,
} from './sync-errors.ts';

test.each([
  ['Frankfurter 503 for 2025-03-01: Down', FX_SYNC_USER_MESSAGE],
  ['Exchange rates for 2025-03-01 could not be read: fetch failed', FX_SYNC_USER_MESSAGE],
  ['Exchange-rate API unavailable (HTTP 502) for 2025-03-01', FX_SYNC_USER_MESSAGE],
  ['Invalid vendor number specified.', ASC_VENDOR_NUMBER_USER_MESSAGE],
  ['vendorNumber not configured', ASC_VENDOR_NUMBER_USER_MESSAGE],
  ['Vendor number is required for Sales & revenue.', ASC_VENDOR_NUMBER_USER_MESSAGE],
  [`That doesn't look like an Apple Vendor # (got "1"`, ASC_VENDOR_NUMBER_USER_MESSAGE],
  ['Apple rejected Vendor # 12345678 for this API key.', ASC_VENDOR_NUMBER_USER_MESSAGE],
  ['No App Store Connect vendor number configured.', ASC_VENDOR_NUMBER_USER_MESSAGE],
  [`${ASC_ANALYTICS_REQUEST_FORBIDDEN_CODE}: 403`, ASC_ANALYTICS_REQUEST_FORBIDDEN_MESSAGE],
  ['The API key in use does not allow this request', ASC_API_KEY_SCOPE_USER_MESSAGE],
  ['A required agreement is missing or has expired.', null],
  ['Could not verify vendor number', null],
  ['  ', 'Unknown error'],
])('%j', (raw, shown) => {
  const text = formatAscSyncErrorForUser(raw);
  expect(text).toBe(shown ?? raw);
  // Stored texts are formatted again when they are shown.
  expect(formatAscSyncErrorForUser(text)).toBe(text);
});

test('a stronger role helps against refused requests only', () => {
  expect(isAscRoleGap(ASC_API_KEY_SCOPE_USER_MESSAGE)).toBe(true);
  expect(isAscRoleGap(ASC_ANALYTICS_REQUEST_FORBIDDEN_MESSAGE)).toBe(true);
  expect(isAscRoleGap(ASC_VENDOR_NUMBER_USER_MESSAGE)).toBe(false);
});

test.each([
  [new AppStoreConnectError(403, 'X', ''), 'forbidden'],
  [new AppStoreConnectError(504, 'ASC_TIMEOUT', 'timed out'), 'transient'],
  [{ httpStatusCode: 401 }, 'unauthorized'],
  [{ status: 404 }, 'not_found'],
  [{ status: 400, code: 'Forbidden_Error' }, 'forbidden'],
  [{ code: 'ETIMEDOUT' }, 'timeout'],
  [{ code: 'ECONNRESET' }, 'transient'],
  [new Error('The API key in use does not allow this request'), 'forbidden'],
  ['request timed out', 'timeout'],
  [null, 'unknown'],
])('access after %o is %s', (error, access) => {
  expect(classifyAscAccessError(error)).toBe(access);
});
