/** Where a build's customers come from, as the overview of its store shows it. */

import type { StoreAnalyticsPayload } from '#bridge/local-data.ts';
import { AcquisitionCard as AppStoreCard } from '../asc-analytics-overview.tsx';
import { AcquisitionCard as GooglePlayCard } from '../google-play-analytics-overview.tsx';
import { useGooglePlayAnalytics } from './queries.ts';

export const AppStoreAcquisition = (data: StoreAnalyticsPayload) => (
  <AppStoreCard {...data} reviews={null} />
);

type GooglePlayAcquisitionProps = { packageName: string; rangeDays: number };

export function GooglePlayAcquisition({ packageName, rangeDays }: GooglePlayAcquisitionProps) {
  const { data } = useGooglePlayAnalytics(packageName, rangeDays);
  return data && <GooglePlayCard {...data} />;
}
