import { capitalized } from '#common/capitalized.ts';
import type { AreaLink } from '../navigation.tsx';

/** Where an app's page shows what a finding is about; the others have no place there. */
const TAB_FOR_CATEGORY: Readonly<Record<string, { tab: string; label: string }>> = {
  keywords: { tab: 'keywords', label: 'Keywords' },
  aso: { tab: 'keywords', label: 'Keywords' },
  aso_metadata: { tab: 'localizations', label: 'Listing' },
  competitors: { tab: 'competitors', label: 'Competitors' },
  market: { tab: 'competitors', label: 'Competitors' },
  analytics: { tab: 'overview', label: 'Analytics' },
  downloads: { tab: 'overview', label: 'Analytics' },
  revenue: { tab: 'monetization', label: 'Revenue' },
};

/** What a highlight or a to-do is about, where no link says it. */
export function categoryName(category: string): string {
  if (category === 'aso') return 'App store search';
  if (category === 'aso_metadata') return 'Store listing';
  return capitalized(category.replaceAll('_', ' '));
}

/** Null for what no other view tells more of. */
export function appTabLink(
  appId: string,
  category: string | undefined,
): { target: AreaLink; label: string } | null {
  if (!appId || !category) return null;
  if (category === 'reviews') return { target: { kind: 'reviews' }, label: 'Reviews' };
  const place = Object.hasOwn(TAB_FOR_CATEGORY, category) ? TAB_FOR_CATEGORY[category] : undefined;
  return place ? { target: { kind: 'app', appId, tab: place.tab }, label: place.label } : null;
}
