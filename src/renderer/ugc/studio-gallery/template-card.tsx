import { Clock, Plus } from 'lucide-react';
import { Fragment } from 'react';
import type { LibraryTemplate, TemplateStep } from '#common/ugc.ts';
import { cx } from '#renderer/ui/cx.ts';
import { templatePreviewUrl } from '../creator-templates.ts';
import { NodeChip } from '../studio/node-chip.tsx';
import { stepIcon } from '../studio/node-icons.ts';
import { nodeChip, specOf } from '../studio/node-specs.ts';

/** Texts aren't drawn: they are in every flow. */
function stepLook({ kind, variant }: TemplateStep) {
  if (kind === 'text') return [];
  return [{ icon: stepIcon(kind, variant), tone: nodeChip(kind, specOf(kind).defaults(variant)) }];
}

/** What a flow is made of, each kind of step once. */
function StepStrip({ steps }: { steps: readonly TemplateStep[] }) {
  const looks = steps.flatMap(stepLook);
  const first = looks.filter(
    ({ icon }, place) => looks.findIndex((look) => look.icon === icon) === place,
  );
  return (
    <div aria-hidden className="flex items-center">
      {first.map(({ icon, tone }, place) => (
        <Fragment key={`${tone} ${icon.displayName}`}>
          {place > 0 && <span className="h-px w-1 bg-strong" />}
          <NodeChip size="sm" icon={icon} tone={tone} />
        </Fragment>
      ))}
    </div>
  );
}

type CardCreator = { id: string; name: string; previewUrl: string | null };

type TemplateCardProps = {
  template: LibraryTemplate;
  creators: readonly CardCreator[];
  price: string | null;
  disabled: boolean;
  onPick: () => void;
  className?: string;
};

const SHOWN_CREATORS = 3;

export function TemplateCard({
  template,
  creators,
  price,
  disabled,
  onPick,
  className,
}: TemplateCardProps) {
  const { id, name, bestFor, durationSec, preview, steps } = template;
  const previewUrl = templatePreviewUrl(preview);
  const isBlank = id === 'blank';
  return (
    <button
      type="button"
      disabled={disabled}
      onClick={onPick}
      className={cx(
        'group flex flex-col overflow-hidden rounded-panel border border-border bg-card text-left transition-colors hover:border-strong disabled:opacity-50',
        className,
      )}
    >
      <span className="relative block aspect-4/3 w-full overflow-hidden bg-muted/60">
        {previewUrl ? (
          <img
            src={previewUrl}
            alt=""
            className="size-full object-cover transition-transform duration-180 group-hover:scale-103"
          />
        ) : (
          <span className="absolute inset-3 grid place-items-center rounded-control border border-dashed border-strong text-muted">
            <Plus aria-hidden className="size-5" />
          </span>
        )}
        <span className="absolute bottom-2 left-2 flex -space-x-1.5">
          {creators
            .slice(0, SHOWN_CREATORS)
            .flatMap(({ previewUrl: face, ...creator }) =>
              face ? (
                <img
                  key={creator.id}
                  src={face}
                  alt={creator.name}
                  title={`Great with ${creator.name}`}
                  className="size-6 rounded-full border border-window bg-muted object-cover object-top"
                />
              ) : (
                []
              ),
            )}
        </span>
      </span>
      <span className="flex flex-1 flex-col gap-1 p-3">
        <span className="flex items-baseline gap-2">
          <span title={name} className="min-w-0 flex-1 truncate font-medium">
            {name}
          </span>
          {!isBlank && (
            <span className="flex shrink-0 items-center gap-1 text-label text-muted tabular-nums">
              {durationSec > 0 && (
                <>
                  <Clock aria-hidden className="size-3" />~{durationSec}s
                </>
              )}
              {price && <span className="pl-1">{price}</span>}
            </span>
          )}
        </span>
        <span className="line-clamp-2 text-label text-muted">
          {isBlank ? 'Start from an empty canvas.' : bestFor}
        </span>
        {!isBlank && (
          <span className="mt-auto pt-2">
            <StepStrip steps={steps} />
          </span>
        )}
      </span>
    </button>
  );
}
