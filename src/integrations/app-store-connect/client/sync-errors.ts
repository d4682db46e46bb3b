/**
 * Sync failures as their owner reads them. The predicates know the raw texts as well as the
 * sentences that replace them, because stored texts come back here.
 */

import { sanitizeUserFacingError } from '#common/user-facing-error.ts';

/** The weakest role that reads sales, analytics, reviews and in-app purchases. */
export const ASC_RECOMMENDED_ROLE = 'Admin';

export const FX_SYNC_USER_MESSAGE =
  'The exchange-rate service is unavailable, so sales could not be converted to US dollars. App Store Connect itself is fine: the next sync tries again.';

export const ASC_VENDOR_NUMBER_USER_MESSAGE =
  'The vendor number is missing, or Apple rejected it for this API key. Copy the numeric Vendor # from App Store Connect → Payments and Financial Reports, and use a Team key of the same Apple team.';

export const ASC_API_KEY_SCOPE_USER_MESSAGE = `App Store Connect is connected, but the role of the API key does not allow this request. Create a Team key with the ${ASC_RECOMMENDED_ROLE} role under Users and Access → Integrations, and save it here.`;

export const ASC_ANALYTICS_REQUEST_FORBIDDEN_CODE = 'ASC_ANALYTICS_REQUEST_FORBIDDEN';

export const ASC_ANALYTICS_REQUEST_FORBIDDEN_MESSAGE = `This API key may not create analytics report requests. Create a Team key with the ${ASC_RECOMMENDED_ROLE} role under Users and Access → Integrations, and save it here.`;

/** What gives a key the missing permission, by what it shall read. */
export const ASC_CAPABILITY_FIX = {
  catalog: `create a Team API key with the ${ASC_RECOMMENDED_ROLE} role under Users and Access → Integrations in App Store Connect, and save it in Orvanta`,
} as const;

export function isExchangeRateSyncError(text: string): boolean {
  return /frankfurter|exchange[- ]rate/i.test(text);
}

export function isAscVendorNumberError(text: string): boolean {
  return /invalid vendor number|vendor ?number (?:is required|is missing|not configured|configured)|apple vendor #|rejected vendor #/i.test(
    text,
  );
}

export function isAscAnalyticsRequestForbidden(text: string): boolean {
  return (
    text.includes(ASC_ANALYTICS_REQUEST_FORBIDDEN_CODE) ||
    text.includes(ASC_ANALYTICS_REQUEST_FORBIDDEN_MESSAGE)
  );
}

/** The key is accepted, but its role lacks a permission. */
export function isAscApiKeyScopeError(text: string): boolean {
  return /does not allow this request|forbidden for security reasons|FORBIDDEN_ERROR/i.test(text);
}

export function isAscRoleGap(text: string): boolean {
  return isAscApiKeyScopeError(text) || isAscAnalyticsRequestForbidden(text);
}

export function formatAscSyncErrorForUser(raw: string, maxLen = 600): string {
  const text = raw.trim();
  if (isExchangeRateSyncError(text)) return FX_SYNC_USER_MESSAGE;
  if (isAscVendorNumberError(text)) return ASC_VENDOR_NUMBER_USER_MESSAGE;
  if (isAscAnalyticsRequestForbidden(text)) return ASC_ANALYTICS_REQUEST_FORBIDDEN_MESSAGE;
  if (isAscApiKeyScopeError(text)) return ASC_API_KEY_SCOPE_USER_MESSAGE;
  return sanitizeUserFacingError(text, maxLen);
}
