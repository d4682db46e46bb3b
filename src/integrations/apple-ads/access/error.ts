import { asArray, asRecord } from '#common/loose-values.ts';

/** Every failure of an Apple Ads call. Its message is meant for the user. */
export class AppleSearchAdsError extends Error {
  readonly statusCode: number;
  readonly code: string;

  constructor(statusCode: number, code: string, message: string, options?: ErrorOptions) {
    super(message, options);
    this.name = 'AppleSearchAdsError';
    this.statusCode = statusCode;
    this.code = code;
  }
}

const textOf = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

/** What Apple says is wrong: a summary, then one line for each detail, with the field it is about. */
export function parsePlatformError(
  body: unknown,
  text: string,
  status: number,
): AppleSearchAdsError {
  const member = asRecord(body)?.error;
  const error = asRecord(member);
  const details = asArray(error?.details).map(asRecord);
  const lines = details.map((detail) => {
    const field = textOf(asRecord(detail?.info)?.field);
    const parts = [textOf(detail?.code), textOf(detail?.message), field && `(${field})`];
    return parts.filter(Boolean).join(': ');
  });
  const message = [textOf(error?.message) || textOf(member), ...lines].filter(Boolean).join(' — ');
  const code = details.map((detail) => textOf(detail?.code)).find(Boolean) || textOf(error?.code);
  return new AppleSearchAdsError(
    status,
    code || 'ASA_PLATFORM_API_ERROR',
    message || text.slice(0, 800) || `Apple Ads Platform API error (${status})`,
  );
}
