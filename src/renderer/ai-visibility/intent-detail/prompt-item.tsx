import { ExternalLink } from 'lucide-react';
import type { AiVisibilityApp, AiVisibilityPrompt } from '#common/ai-visibility.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Failure } from '#renderer/ui/failure.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import { useUpdatePrompt } from '../data/changes.ts';
import { type EditedPrompt, RowActionMenu } from '../intent-editing.tsx';
import { StoreLink } from '../reference/pieces.tsx';

type PromptListItemProps = {
  appId: string;
  prompt: AiVisibilityPrompt;
  onAnswerClick: (answerId: string) => void;
  onEdit: (prompt: EditedPrompt) => void;
};

const SHOWN_APPS = 6;

export function PromptListItem({ appId, prompt, onAnswerClick, onEdit }: PromptListItemProps) {
  const { promptId, text, style, source, status, latestAnswers } = prompt;
  const update = useUpdatePrompt();
  const [latest] = latestAnswers;
  return (
    <li className="grid gap-2 py-3">
      <div className="flex items-start gap-2">
        <p className="min-w-0 flex-1 font-medium">{text}</p>
        <RowActionMenu
          name={text}
          status={status}
          isPending={update.isPending}
          onEdit={() => onEdit({ promptId, text, style })}
          onPause={() => update.mutate({ appId, promptId, status: 'paused' })}
          onResume={() => update.mutate({ appId, promptId, status: 'active' })}
          onArchive={() => update.mutateAsync({ appId, promptId, status: 'archived' })}
        />
      </div>
      <Failure what="Couldn't change the prompt" error={update.error} />
      <div className="flex items-center gap-1.5 text-label">
        <Badge size="sm" variant="muted" className="font-mono uppercase">
          {style.replace('_', ' ')}
        </Badge>
        {source === 'user' && (
          <Badge size="sm" variant="outline">
            Manual
          </Badge>
        )}
        {status !== 'active' && (
          <Badge size="sm" variant="warning">
            {status}
          </Badge>
        )}
        <span className="text-muted">Latest mentions</span>
        {latest && (
          <Button
            variant="link"
            size="xs"
            className="ml-auto"
            onClick={() => onAnswerClick(latest.answerId)}
          >
            <ExternalLink aria-hidden />
            Open response
          </Button>
        )}
      </div>
      <div className="flex flex-wrap gap-1.5 text-label">
        <Mentions latest={latest} />
      </div>
    </li>
  );
}

function Mentions({ latest }: { latest: AiVisibilityPrompt['latestAnswers'][number] | undefined }) {
  if (!latest) return <span className="text-faint">Not yet scanned</span>;
  if (latest.apps.length === 0) return <span className="text-faint">No apps mentioned</span>;
  return latest.apps.slice(0, SHOWN_APPS).map((app, place) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: an answer may name an app twice
    <Mention key={place} app={app} place={place + 1} />
  ));
}

function Mention({ app, place }: { app: AiVisibilityApp; place: number }) {
  return (
    <StoreLink
      trackId={app.trackId}
      title={app.trackId ? `Open ${app.name} on the App Store` : app.name}
      className={cx(
        'max-w-36 truncate rounded-control border border-border px-1.5',
        app.isOwnerApp ? 'border-strong bg-selected font-medium' : 'text-muted',
      )}
    >
      #{place} {app.name}
    </StoreLink>
  );
}
