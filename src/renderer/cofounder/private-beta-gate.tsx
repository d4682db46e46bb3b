/** Keeps pages of a private beta for those who are enrolled in it. */

import { FlaskConical } from 'lucide-react';
import type { ReactNode } from 'react';
import type { BetaFeature } from '#common/beta-features.ts';
import { useBetaFeatures } from '#renderer/data/beta-and-brands.tsx';
import { useLoadError } from '#renderer/ui/query-view.tsx';
import { ErrorState } from '#renderer/ui/states.tsx';

type BetaGateProps = {
  feature: BetaFeature;
  fallback?: ReactNode;
  loadingFallback?: ReactNode;
  children: ReactNode;
};

export function BetaGate({ feature, fallback, loadingFallback, children }: BetaGateProps) {
  const { hasFeature, isLoading, query } = useBetaFeatures();
  const error = useLoadError(query);
  // Who reads the list anew must not lose the page that it has opened.
  if (hasFeature(feature)) return children;
  if (error) {
    return (
      <ErrorState
        error={error}
        onRetry={() => void query.refetch()}
        retrying={query.isFetching}
        className="m-6"
      />
    );
  }
  return isLoading ? loadingFallback : fallback;
}

export function BetaLocked({
  title = 'Private beta',
  description = 'This feature is currently in private beta. Reach out to the team to request access.',
}: {
  title?: string;
  description?: string;
}) {
  return (
    <div className="grid min-h-[60vh] place-items-center p-6">
      <section className="grid max-w-sm justify-items-center gap-2 text-center">
        <span className="mb-1 grid size-10 place-items-center rounded-full bg-highlight/10 text-highlight">
          <FlaskConical aria-hidden className="size-5" />
        </span>
        <h2 className="text-section">{title}</h2>
        <p className="text-muted">{description}</p>
      </section>
    </div>
  );
}
