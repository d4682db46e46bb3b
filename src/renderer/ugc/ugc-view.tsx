/** The studio's area: its pages under tabs, and a file that is edited in their place. */

import { useQueryClient } from '@tanstack/react-query';
import { type ComponentType, lazy, Suspense, useMemo } from 'react';
import { BETA_FEATURES } from '#common/beta-features.ts';
import { BetaGate, BetaLocked } from '#renderer/cofounder/private-beta-gate.tsx';
import { reload } from '#renderer/data/api/hooks.ts';
import type { SocialNavTarget } from '#renderer/social/navigation/paths.ts';
import { ErrorBoundary } from '#renderer/ui/error-boundary.tsx';
import { DashboardPageContent } from '#renderer/ui/layout/page.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { Tabs, TabsList, TabsTrigger } from '#renderer/ui/layout/tabs.tsx';
import { LoadingState } from '#renderer/ui/states.tsx';
import { UgcTab } from './creators/creators-tab.tsx';
import { studioKeys, ugcKeys } from './data/keys.ts';
import { UgcModeFrame } from './mode-frame.tsx';
import { UgcHostProvider, UgcNavProvider, type UgcNavTarget, useUgcNav } from './navigation.tsx';
import { StudioGallery } from './studio-gallery/gallery.tsx';

const StudioEditorPage = lazy(async () => ({
  default: (await import('./studio/editor/editor-page.tsx')).StudioEditorPage,
}));

type UgcViewProps = {
  nav: UgcNavTarget;
  onNavigate: (target: UgcNavTarget) => void;
  onOpenSocialMedia?: (target: SocialNavTarget) => void;
  onOpenUgcSettings?: () => void;
};

export function UgcView({ nav, onNavigate, onOpenSocialMedia, onOpenUgcSettings }: UgcViewProps) {
  const host = useMemo(() => ({ openUgcSettings: onOpenUgcSettings }), [onOpenUgcSettings]);
  const queryClient = useQueryClient();
  usePageHeaderExtension({
    onRefresh: () => reload(queryClient, ugcKeys.all, studioKeys.files),
  });
  return (
    <div className="flex h-full flex-col">
      <UgcHostProvider value={host}>
        <UgcNavProvider {...{ nav, onNavigate, onOpenSocialMedia }}>
          <StudioGate />
        </UgcNavProvider>
      </UgcHostProvider>
    </div>
  );
}

const StudioGate = () => (
  <BetaGate
    feature={BETA_FEATURES.ugc}
    loadingFallback={<LoadingState size="page" />}
    fallback={<BetaLocked title="UGC Studio is in private beta" />}
  >
    <UgcRoute />
  </BetaGate>
);

const TABS: readonly { section: UgcNavTarget['section']; label: string; Page: ComponentType }[] = [
  { section: 'creators', label: 'Creators', Page: UgcTab },
  { section: 'studio', label: 'Studio', Page: StudioGallery },
];

function UgcRoute() {
  const { nav, navigate } = useUgcNav();
  if (nav.section === 'studio-file') {
    return (
      <UgcModeFrame className="min-h-0 flex-1 gap-3">
        <ErrorBoundary resetKey={nav.fileId} className="min-h-full">
          <Suspense fallback={<LoadingState size="page" />}>
            <StudioEditorPage key={nav.fileId} fileId={nav.fileId ?? ''} />
          </Suspense>
        </ErrorBoundary>
      </UgcModeFrame>
    );
  }
  const shown = TABS.find(({ section }) => section === nav.section) ?? TABS[0];
  if (!shown) return null;
  return (
    <>
      <Tabs
        value={shown.section}
        onValueChange={(value) => navigate({ section: value === 'studio' ? 'studio' : 'creators' })}
      >
        <TabsList variant="line" className="shrink-0 overflow-x-auto px-6">
          {TABS.map(({ section, label }) => (
            <TabsTrigger key={section} value={section}>
              {label}
            </TabsTrigger>
          ))}
        </TabsList>
      </Tabs>
      <div key={shown.section} className="min-h-0 flex-1 overflow-y-auto">
        <UgcModeFrame>
          <DashboardPageContent>
            <shown.Page />
          </DashboardPageContent>
        </UgcModeFrame>
      </div>
    </>
  );
}
