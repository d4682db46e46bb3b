import { errorMessage } from '#common/error-message.ts';
import { sanitizeUserFacingError } from '#common/user-facing-error.ts';
import {
  GooglePlayConnectError,
  isPermanentGooglePlayConnectError,
} from '#integrations/google-play/errors.ts';

/** What went wrong with Google Play, and what to do about it where the user can do something. */
export function inGoogleWords(error: unknown): string {
  const words = sanitizeUserFacingError(errorMessage(error));
  if (!(error instanceof GooglePlayConnectError) || !isPermanentGooglePlayConnectError(error)) {
    return words;
  }
  return error.status === 403
    ? `Google refused the service account: ${words} Check its permissions in Play Console under Users and permissions.`
    : 'Google did not accept the key of your service account. Save a new key file in Settings.';
}
