/** The social area: one page at a time, and the way from each to the next. */

import { type Query, useQueryClient } from '@tanstack/react-query';
import { CircleHelp } from 'lucide-react';
import { PageEmptyState } from '#renderer/ui/layout/page.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { SOCIAL_PLATFORMS } from '../api/platforms.tsx';
import { ComposePostPage } from '../compose/compose-page.tsx';
import { SocialMediaClient } from '../hub.tsx';
import { SocialPlatformDetail } from '../platform-page.tsx';
import { SlideshowPostEditorPage } from '../slideshow/editor-page.tsx';
import { SocialMediaNavProvider } from './context.tsx';
import type { SocialNavTarget } from './paths.ts';

type SocialMediaViewProps = {
  nav: SocialNavTarget;
  onNavigate: (target: SocialNavTarget) => void;
};

/** What the area has read. */
const isSocial = ({ queryKey: [, path] }: Pick<Query, 'queryKey'>) =>
  String(path).includes('/social/');

export function SocialMediaView({ nav, onNavigate }: SocialMediaViewProps) {
  const queryClient = useQueryClient();
  usePageHeaderExtension({
    onRefresh: () => queryClient.invalidateQueries({ predicate: isSocial }),
  });
  return (
    <div className="flex h-full flex-col overflow-hidden">
      <SocialMediaNavProvider nav={nav} onNavigate={onNavigate}>
        <SocialMediaRoute nav={nav} />
      </SocialMediaNavProvider>
    </div>
  );
}

function SocialMediaRoute({ nav }: { nav: SocialNavTarget }) {
  if (nav.section === 'compose') return <ComposePostPage key={JSON.stringify(nav)} />;
  if (nav.section === 'post-edit') {
    return <SlideshowPostEditorPage key={nav.postId} postId={nav.postId ?? ''} />;
  }
  if (nav.section !== 'platform') return <SocialMediaClient />;
  const platform = SOCIAL_PLATFORMS.find(({ id }) => id === nav.platform);
  return platform ? (
    <div key={platform.id} className="min-h-0 flex-1 overflow-y-auto">
      <SocialPlatformDetail platform={platform} />
    </div>
  ) : (
    <PageEmptyState
      icon={CircleHelp}
      title="Unknown platform"
      description="This platform isn't supported yet."
    />
  );
}
