import { useIsLocalSeo } from '../mode.ts';
import type { SeoScreen } from './context.tsx';

type TabEntry = {
  screen: SeoScreen;
  label: string;
  /** Only the hosted service can do it. */
  isCloudOnly?: boolean;
};

const TABS: readonly TabEntry[] = [
  { screen: 'overview', label: 'Overview' },
  { screen: 'keywords', label: 'Rank tracker' },
  { screen: 'research', label: 'Research' },
  { screen: 'competitors', label: 'Competitors' },
  { screen: 'domain', label: 'Domain' },
  { screen: 'audit', label: 'Site audit' },
  { screen: 'outreach', label: 'Link building', isCloudOnly: true },
  { screen: 'backlinks', label: 'Backlinks' },
  { screen: 'complaints', label: 'Complaints', isCloudOnly: true },
  { screen: 'pages', label: 'Pages', isCloudOnly: true },
];

/** The screens of a project, in their order. */
export const seoTabs = (isLocal: boolean): readonly TabEntry[] =>
  TABS.filter(({ isCloudOnly }) => !(isLocal && isCloudOnly));

export const useSeoTabs = () => seoTabs(useIsLocalSeo());

/** Here nobody answers it. */
export function useIsOutOfReach(screen: SeoScreen): boolean {
  const isLocal = useIsLocalSeo();
  return isLocal && TABS.some((tab) => tab.screen === screen && tab.isCloudOnly);
}
