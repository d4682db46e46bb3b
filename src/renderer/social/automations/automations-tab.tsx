/** Posts that write themselves. */

import { Plus, Sparkles } from 'lucide-react';
import { useState } from 'react';
import type { SocialPost } from '#common/social.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { LoadingState } from '#renderer/ui/states.tsx';
import { SocialEmptyState } from '../posts-list.tsx';
import { AutomationCard } from './automation-card.tsx';
import { SlideshowAutomationDialog } from './automation-dialog.tsx';
import { useSocialAutomations } from './queries.ts';

const ABOUT =
  'Create Pinterest pins from app screenshots or TikTok slideshow drafts on a schedule.';

type SocialAutomationsTabProps = { onSelectPost: (post: SocialPost) => void };

export function SocialAutomationsTab({ onSelectPost }: SocialAutomationsTabProps) {
  const [isCreating, setIsCreating] = useState(false);
  const automations = useSocialAutomations();
  const create = (
    <Button size="sm" onClick={() => setIsCreating(true)}>
      <Plus aria-hidden />
      New automation
    </Button>
  );
  return (
    <>
      <QueryView
        query={automations}
        loading={<LoadingState label="Loading automations…" />}
        failure="Couldn't load automations"
        isEmpty={(all) => all.length === 0}
        empty={
          <SocialEmptyState
            icon={Sparkles}
            title="No automations yet"
            description={ABOUT}
            action={create}
          />
        }
      >
        {(all) => (
          <div className="grid gap-4">
            <div className="flex items-center justify-between gap-4">
              <p className="text-muted">
                Scheduled Pinterest pins and TikTok slideshow drafts from your tracked apps.
              </p>
              {create}
            </div>
            <div className="grid gap-4 xl:grid-cols-2">
              {all.map((automation) => (
                <AutomationCard
                  key={automation.id}
                  automation={automation}
                  onSelectPost={onSelectPost}
                />
              ))}
            </div>
          </div>
        )}
      </QueryView>
      {isCreating && <SlideshowAutomationDialog onClose={() => setIsCreating(false)} />}
    </>
  );
}
