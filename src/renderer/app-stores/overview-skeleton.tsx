import { Skeleton } from '#renderer/ui/states.tsx';
import { CARD_HEIGHT } from './store-cards.tsx';

/** In the shape of a store's overview. */
export const OverviewSkeleton = () => (
  <div role="status" aria-label="Loading…" className="grid gap-4">
    <Skeleton className="h-4 w-40" />
    <Skeleton className="h-38" />
    <div className="grid gap-4 lg:grid-cols-2">
      <Skeleton className={CARD_HEIGHT} />
      <Skeleton className={CARD_HEIGHT} />
    </div>
  </div>
);
