import { hostedService } from '#renderer/data/bridge.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { EmptyState } from '#renderer/ui/states.tsx';
import { SeoCompetitorsPanel } from '../competitors/competitors.tsx';
import { SeoComplaintsPanel } from '../complaint-mining/complaints.tsx';
import { SeoKeywordsPanel } from '../keywords/keywords.tsx';
import { SeoResearchPanel } from '../keywords/research.tsx';
import { SeoBacklinksPanel } from '../links-and-domains/backlinks.tsx';
import { SeoDomainPanel } from '../links-and-domains/domain.tsx';
import { SeoOutreachPanel } from '../outreach/outreach.tsx';
import { SeoOverviewPanel } from '../overview/overview.tsx';
import { SeoSettingsPanel } from '../settings/settings.tsx';
import { SeoAuditPanel } from '../site-audits/site-audits.tsx';
import { SeoPagesPanel } from '../template-planner.tsx';
import { useSeoProjectContext } from './context.tsx';
import { NewSeoProjectPanel } from './new-project.tsx';
import { useIsOutOfReach } from './tabs.ts';

/** `apps` are all builds. */
export function ShownScreen({ apps }: { apps: readonly UserApp[] }) {
  const { screen } = useSeoProjectContext();
  if (useIsOutOfReach(screen)) {
    return (
      <EmptyState
        tone="plain"
        title="This needs the hosted Orvanta service."
        description={!hostedService().isLocal && 'Switch SEO to cloud in its settings.'}
      />
    );
  }
  if (screen === 'keywords') return <SeoKeywordsPanel />;
  if (screen === 'research') return <SeoResearchPanel />;
  if (screen === 'competitors') return <SeoCompetitorsPanel />;
  if (screen === 'domain') return <SeoDomainPanel />;
  if (screen === 'backlinks') return <SeoBacklinksPanel />;
  if (screen === 'audit') return <SeoAuditPanel />;
  if (screen === 'complaints') return <SeoComplaintsPanel />;
  if (screen === 'pages') return <SeoPagesPanel />;
  if (screen === 'outreach') return <SeoOutreachPanel />;
  if (screen === 'settings') return <SeoSettingsPanel apps={apps} />;
  if (screen === 'new') return <NewSeoProjectPanel apps={apps} />;
  return <SeoOverviewPanel />;
}
