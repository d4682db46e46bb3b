import { Sparkles } from 'lucide-react';
import type { ReactNode } from 'react';
import type { SocialAutomation, SocialPost } from '#common/social.ts';
import { socialPlatformName } from '#common/social-platforms.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Failure, latestError } from '#renderer/ui/failure.tsx';
import { formatDate, formatRelativeTime } from '#renderer/ui/formatters.ts';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import { SocialPlatformIcon } from '../api/platforms.tsx';
import { SocialStatusBadge } from '../posts-list.tsx';
import { getSlideshowSlides } from '../slideshow/slides.ts';
import {
  useDeleteSocialAutomation,
  useGenerateSocialAutomationPost,
  useUpdateSocialAutomation,
} from './queries.ts';
import {
  getGenerationSteps,
  getSocialAutomationRunState,
  type SocialAutomationRunState,
} from './run-state.ts';
import { formatSchedule } from './schedules.ts';

type AutomationCardProps = {
  automation: SocialAutomation;
  onSelectPost: (post: SocialPost) => void;
};

export function AutomationCard({ automation, onSelectPost }: AutomationCardProps) {
  const { id, name, status, platform, social_media_accounts: account } = automation;
  const generate = useGenerateSocialAutomationPost();
  const update = useUpdateSocialAutomation();
  const archive = useDeleteSocialAutomation();
  const runState = getSocialAutomationRunState(automation);
  const isRunning = runState.status === 'running';
  const isGenerating = isRunning || generate.isPending;
  const isActive = status === 'active';
  const post = toPreviewPost(automation);
  const last = automation.last_run_at && formatRelativeTime(automation.last_run_at);
  return (
    <Panel className="flex flex-col gap-4">
      <header className="flex items-start gap-3">
        {automation.app_icon_url && (
          <img src={automation.app_icon_url} alt="" className="size-8 rounded-control" />
        )}
        <div className="min-w-0 flex-1">
          <h3 title={name} className="truncate font-semibold">
            {name}
          </h3>
          <p className="truncate text-label text-muted">{automation.app_name || 'Tracked app'}</p>
        </div>
        <div className="flex gap-1">
          <Badge variant={isActive ? 'success' : 'muted'}>{status}</Badge>
          {isRunning && <Badge variant="info">Generating</Badge>}
          {automation.draft_mode && <Badge variant="outline">Draft mode</Badge>}
        </div>
      </header>
      <dl className="grid gap-x-4 gap-y-1 text-label text-muted sm:grid-cols-2">
        <Fact name="Account">
          <SocialPlatformIcon platform={platform} className="size-3.5" />
          {account?.display_name || account?.platform_user_id || socialPlatformName(platform)}
        </Fact>
        <Fact name="Schedule">{formatSchedule(automation.schedule_crons ?? [])}</Fact>
        <Fact name="Next run">
          Next: {automation.next_run_at ? formatDate(automation.next_run_at) : 'manual'}
        </Fact>
        <Fact name="Last run">Last: {last || 'not run yet'}</Fact>
      </dl>
      {isRunning && <GenerationRunPanel runState={runState} />}
      {post && (
        <button
          type="button"
          onClick={() => onSelectPost(post)}
          className="grid gap-2 rounded-control bg-muted p-3 text-left transition-colors hover:bg-selected"
        >
          <span className="flex items-center gap-2">
            <span className="min-w-0 flex-1 truncate">{post.content}</span>
            <SocialStatusBadge status={post.status} />
          </span>
          <SlideSummary post={post} prefix={isRunning ? 'Last draft' : null} />
        </button>
      )}
      {!post && !isRunning && <EmptyDraftState runState={runState} />}
      <Failure error={automation.last_error ?? latestError(generate, update)} />
      <footer className="mt-auto flex justify-end gap-1">
        <ConfirmDialog
          trigger={
            <Button size="sm" variant="ghost" className="text-destructive">
              Archive
            </Button>
          }
          title={`Archive "${name}"?`}
          description="It makes no more posts. Those that it made stay."
          confirmLabel="Archive"
          run={() => archive.mutateAsync({ id })}
        />
        <Button
          size="sm"
          variant="ghost"
          disabled={update.isPending}
          onClick={() => update.mutate({ id, status: isActive ? 'paused' : 'active' })}
        >
          {isActive ? 'Pause' : 'Resume'}
        </Button>
        <Button
          size="sm"
          variant="soft"
          isBusy={isGenerating}
          onClick={() => generate.mutate(automation)}
        >
          <Sparkles aria-hidden />
          {isGenerating ? 'Generating…' : 'Generate now'}
        </Button>
      </footer>
    </Panel>
  );
}

const Fact = ({ name, children }: { name: string; children: ReactNode }) => (
  <div className="flex min-w-0 items-center gap-1.5">
    <dt className="sr-only">{name}</dt>
    <dd className="flex min-w-0 items-center gap-1.5 truncate">{children}</dd>
  </div>
);

/** The latest post as the post's dialog takes it, until that has loaded the rest. */
function toPreviewPost(automation: SocialAutomation): SocialPost | null {
  const { social_media_posts: latest, owner_email, timezone } = automation;
  return latest
    ? {
        ...latest,
        owner_email,
        timezone,
        updated_at: latest.created_at,
        media_ids: null,
        scheduled_for: null,
        social_media_platform_posts: [],
      }
    : null;
}

type RunProps = { runState: SocialAutomationRunState };

function GenerationRunPanel({ runState }: RunProps) {
  return (
    <div role="status" className="grid gap-2 rounded-control bg-muted p-3 text-label">
      <div className="flex items-center gap-2">
        <Spinner />
        <span className="min-w-0 flex-1">
          <span className="block font-medium">Generating slideshow draft</span>
          <span className="text-muted">
            Started {formatRelativeTime(runState.startedAt)}. Usually takes 1-3 minutes.
          </span>
        </span>
        <Badge variant="info">Running</Badge>
      </div>
      {getGenerationSteps(runState).map(({ label, status, active }) => (
        <p key={label} className={cx('flex justify-between', !active && 'text-muted')}>
          <span>{label}</span>
          <span>{status}</span>
        </p>
      ))}
    </div>
  );
}

function EmptyDraftState({ runState: { status, startedAt } }: RunProps) {
  return (
    <p className="rounded-control border border-dashed border-strong p-3 text-center text-label text-muted">
      {status === 'stalled' && startedAt
        ? `No draft generated from the run started ${formatDate(startedAt)}.`
        : 'No draft generated yet.'}
    </p>
  );
}

function SlideSummary({ post, prefix }: { post: SocialPost; prefix: string | null }) {
  const headings = getSlideshowSlides(post.extra_data ?? {})
    .map(({ heading }) => heading)
    .filter(Boolean);
  if (headings.length === 0) {
    const generated = `Generated ${formatDate(post.created_at)}`;
    return (
      <span className="text-label text-muted">
        {prefix ? `${prefix} · ${generated}` : generated}
      </span>
    );
  }
  return (
    <span className="flex min-w-0 flex-wrap gap-1">
      {headings.slice(0, 3).map((heading) => (
        <span
          key={heading}
          className="max-w-full truncate rounded-control border border-border px-1.5 py-0.5 text-caption"
        >
          {heading}
        </span>
      ))}
    </span>
  );
}
