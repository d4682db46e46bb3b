/** The files of the storage bucket in which Google Play keeps a developer's reports. */

import type { GooglePlayServiceAccount } from './access-token.ts';
import { listReportObjects } from './client.ts';

export type ReportObject = { name: string; generation: string };

/** All whose names begin so, or the first ones when there are more than `most`. */
export async function listReportFiles(
  credentials: GooglePlayServiceAccount,
  bucket: string,
  prefix: string,
  most = Number.POSITIVE_INFINITY,
): Promise<ReportObject[]> {
  const objects: ReportObject[] = [];
  const seenPages = new Set<string>();
  let pageToken: string | null = null;
  do {
    const page = await listReportObjects(credentials, bucket, { prefix, pageToken });
    for (const { name, generation } of page.items ?? []) {
      if (name && !name.endsWith('/')) objects.push({ name, generation: generation ?? '' });
    }
    pageToken = page.nextPageToken ?? null;
    // A listing that leads back to an earlier page would never end.
    if (pageToken && seenPages.has(pageToken)) break;
    if (pageToken) seenPages.add(pageToken);
  } while (pageToken && objects.length < most);
  return objects.slice(0, most);
}
