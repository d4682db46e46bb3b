/** Sales and subscription reports of a vendor account, and what their downloads tell about the account. */

import { isoDaysAgo } from '#common/days.ts';
import { type RequestFailure, requestBytes } from '#node/request.ts';
import { AppStoreConnectError } from './error.ts';
import { ascAuthorization, ascError, ascRequest, firstErrorText } from './request.ts';
import type { AscCredentials } from './token.ts';

type SalesReportOptions = {
  vendorNumber: string;
  /** `YYYY-MM-DD` */
  reportDate: string;
  reportType: string;
  frequency: string;
  reportSubType?: string;
  version?: string;
};

export type VendorNumberCheck =
  { valid: true } | { valid: false; reason: 'invalid' | 'unverified'; message: string };

const DOWNLOAD_TIMEOUT_MS = 60_000;

/** The daily reports that tell of single apps, by the version of their columns. */
const DAILY_REPORTS = { SALES: '1_0', SUBSCRIPTION: '1_3', SUBSCRIPTION_EVENT: '1_3' } as const;

/** One day may have no report, three such days of different weekdays hardly. */
const PROBED_DAYS_AGO = [3, 7, 14];

const DAY_WITHOUT_DATA =
  /no sales|there were no|no report|not available yet|report is not available/i;
const VENDOR_REJECTED = /invalid vendor number/i;

/** The report as it comes: tab-separated text, compressed with gzip. */
export async function downloadSalesReport(
  credentials: AscCredentials,
  options: SalesReportOptions,
): Promise<Buffer> {
  const { bytes } = await requestBytes('app-store-connect', '/v1/salesReports', {
    ...ascRequest(credentials),
    query: {
      'filter[reportDate]': options.reportDate,
      'filter[reportType]': options.reportType,
      'filter[vendorNumber]': options.vendorNumber,
      'filter[frequency]': options.frequency,
      'filter[reportSubType]': options.reportSubType,
      'filter[version]': options.version ?? '1_0',
    },
    headers: () => ({ ...ascAuthorization(credentials)(), Accept: 'application/a-gzip' }),
    timeoutMs: DOWNLOAD_TIMEOUT_MS,
    toError: (failure) =>
      ascError(failure, 'Sales report request', {
        code: 'SALES_REPORT_ERROR',
        message: reportErrorText(failure) ?? `Sales report error (${failure.status})`,
      }),
  });
  return bytes;
}

export const downloadDailyReport = (
  credentials: AscCredentials,
  vendorNumber: string,
  reportDate: string,
  reportType: keyof typeof DAILY_REPORTS,
): Promise<Buffer> =>
  downloadSalesReport(credentials, {
    vendorNumber,
    reportDate,
    reportType,
    version: DAILY_REPORTS[reportType],
    frequency: 'DAILY',
    reportSubType: 'SUMMARY',
  });

function reportErrorText({ text, body }: RequestFailure): string | null {
  return body ? firstErrorText(body.errors, 'detail') : text.slice(0, 500).trim() || null;
}

export async function verifyVendorNumber(
  credentials: AscCredentials,
  vendorNumber: string | null | undefined,
): Promise<VendorNumberCheck> {
  const number = (vendorNumber ?? '').trim();
  if (!number) {
    return invalid(
      'Vendor number is required for Sales & revenue. Copy the numeric Vendor # from App Store Connect → Payments and Financial Reports.',
    );
  }
  if (number.length < 7 || number.length > 10) {
    return invalid(
      `That doesn't look like an Apple Vendor # (got "${number}", expected 7–10 digits). Copy the numeric Vendor # from Payments and Financial Reports — not a team ID or name.`,
    );
  }
  let lastMessage = '';
  for (const daysAgo of PROBED_DAYS_AGO) {
    const failure = await probe(credentials, number, 'SALES', daysAgo);
    if (failure && VENDOR_REJECTED.test(failure.message)) {
      return invalid(
        `Apple rejected Vendor # ${number} for this API key. Use the numeric Vendor # from App Store Connect → Payments and Financial Reports, and make sure the key is a Team key from the same Apple team (Individual keys cannot download Sales reports).`,
      );
    }
    if (!failure || failure.statusCode === 404 || DAY_WITHOUT_DATA.test(failure.message)) {
      return { valid: true };
    }
    lastMessage = failure.message;
  }
  return {
    valid: false,
    reason: 'unverified',
    message: lastMessage || 'Could not verify vendor number',
  };
}

const invalid = (message: string): VendorNumberCheck => ({
  valid: false,
  reason: 'invalid',
  message,
});

/** False only when the account is refused: a day without data, or a bad moment, says nothing. */
export async function canAccessSubscriptionReports(
  credentials: AscCredentials,
  vendorNumber: string | null | undefined,
): Promise<boolean> {
  const number = (vendorNumber ?? '').trim();
  if (!number) return false;
  const failure = await probe(credentials, number, 'SUBSCRIPTION', 3);
  return !failure || !VENDOR_REJECTED.test(failure.message);
}

/** The failure of one day's download, or null when it went well. */
async function probe(
  credentials: AscCredentials,
  vendorNumber: string,
  reportType: 'SALES' | 'SUBSCRIPTION',
  daysAgo: number,
): Promise<AppStoreConnectError | null> {
  try {
    await downloadDailyReport(credentials, vendorNumber, isoDaysAgo(daysAgo), reportType);
    return null;
  } catch (error) {
    if (error instanceof AppStoreConnectError) return error;
    throw error;
  }
}
