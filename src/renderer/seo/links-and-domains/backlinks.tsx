import { Link2 } from 'lucide-react';
import { useState } from 'react';
import { hostedService } from '#renderer/data/bridge.ts';
import { SegmentedControl } from '#renderer/ui/controls.tsx';
import { PageBar } from '#renderer/ui/layout/bar.tsx';
import { EmptyState } from '#renderer/ui/states.tsx';
import { useIsLocalSeo } from '../mode.ts';
import { SeoProjectGate } from '../workspace/project-gate.tsx';
import { ProfileReport } from './backlink-profile.tsx';
import { DomainReportView } from './domain-report.tsx';
import { TrackedLinks } from './tracked-links.tsx';

const TABS = [
  { value: 'profile', label: 'Profile' },
  { value: 'tracked', label: 'Tracked links' },
] as const;

export function SeoBacklinksPanel() {
  const [tab, setTab] = useState<'profile' | 'tracked'>('profile');
  const isLocal = useIsLocalSeo();
  // Earned links are followed by the hosted service alone.
  const tabs = !hostedService().isLocal && (
    <SegmentedControl aria-label="Links" options={TABS} value={tab} onValueChange={setTab} />
  );
  return (
    <SeoProjectGate>
      {(project) => {
        if (tab === 'profile') {
          return (
            <DomainReportView
              kind="backlinks"
              project={project}
              name="backlink profile"
              description="Authority, referring domains, anchors and the strongest links pointing at the site."
              tabs={tabs}
            >
              {({ data }, openDomain) => <ProfileReport profile={data} onOpenDomain={openDomain} />}
            </DomainReportView>
          );
        }
        if (!isLocal) return <TrackedLinks projectId={project.id} tabs={tabs} />;
        return (
          <>
            <PageBar>{tabs}</PageBar>
            <EmptyState
              tone="plain"
              icon={Link2}
              title="Tracked links need cloud mode"
              description="Links are rechecked on a schedule by the hosted service. Switch SEO to cloud in Settings → Connections to track them."
            />
          </>
        );
      }}
    </SeoProjectGate>
  );
}
