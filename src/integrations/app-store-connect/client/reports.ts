/** Sales and subscription reports of a vendor account, and what their downloads tell about the account. */

import { isoDaysAgo } from '#common/days.ts';
import { AppStoreConnectError } from './error.ts';
import { asAscError, ascUrl, firstErrorText, retryAfterMs } from './request.ts';
import { type AscCredentials, getJwtToken } from './token.ts';

export type SalesReportOptions = {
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
  const url = ascUrl('/salesReports', {
    'filter[reportDate]': options.reportDate,
    'filter[reportType]': options.reportType,
    'filter[vendorNumber]': options.vendorNumber,
    'filter[frequency]': options.frequency,
    'filter[reportSubType]': options.reportSubType,
    'filter[version]': options.version ?? '1_0',
  });
  try {
    const response = await fetch(url, {
      headers: {
        Authorization: `Bearer ${getJwtToken(credentials)}`,
        Accept: 'application/a-gzip',
      },
      signal: AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS),
    });
    if (response.ok) return Buffer.from(await response.arrayBuffer());
    throw new AppStoreConnectError(
      response.status,
      'SALES_REPORT_ERROR',
      reportErrorText(await response.text()) ?? `Sales report error (${response.status})`,
      retryAfterMs(response.headers),
    );
  } catch (error) {
    throw asAscError(error, 'Sales report request', 'Sales report download');
  }
}

function reportErrorText(body: string): string | null {
  try {
    return firstErrorText(JSON.parse(body)?.errors, 'detail');
  } catch {
    return body.slice(0, 500).trim() || null;
  }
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
    const failure = await probe(credentials, number, 'SALES', '1_0', daysAgo);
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
  const failure = await probe(credentials, number, 'SUBSCRIPTION', '1_3', 3);
  return !failure || !VENDOR_REJECTED.test(failure.message);
}

/** The failure of one day's download, or null when it went well. */
async function probe(
  credentials: AscCredentials,
  vendorNumber: string,
  reportType: string,
  version: string,
  daysAgo: number,
): Promise<AppStoreConnectError | null> {
  try {
    await downloadSalesReport(credentials, {
      vendorNumber,
      reportDate: isoDaysAgo(daysAgo),
      reportType,
      reportSubType: 'SUMMARY',
      frequency: 'DAILY',
      version,
    });
    return null;
  } catch (error) {
    return asAscError(error, 'Sales report request');
  }
}
