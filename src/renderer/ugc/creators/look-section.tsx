/** Pictures to choose the persona's look from. */

import { Check, Sparkles } from 'lucide-react';
import { useState } from 'react';
import type { PublicPersona } from '#common/ugc.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Failure } from '#renderer/ui/failure.tsx';
import { DashboardSection } from '#renderer/ui/layout/panel.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import { useUgcMutations } from '../data/mutations.ts';
import { isJobInFlight, useLookJobs } from '../data/queries.ts';

const CANDIDATES = 4;
const MOST_PICKED = 3;

export function LookSection({ persona }: { persona: PublicPersona }) {
  const { id: personaId, referenceAssetIds: current } = persona;
  const { generateLooks, setReferences } = useUgcMutations();
  const jobs = useLookJobs(personaId);
  /** Null while it is the look that the persona has. */
  const [pending, setPending] = useState<readonly string[] | null>(null);
  const looks = (jobs.data ?? []).filter(({ kind }) => kind === 'image');
  const isMaking = looks.some(isJobInFlight);
  const failed = isMaking ? undefined : looks.find(({ status }) => status === 'failed');
  const candidates = looks.flatMap(({ assetIds, urls }) =>
    assetIds.map((id, index) => ({ id, url: urls[index] })),
  );
  const picked = pending ?? candidates.map(({ id }) => id).filter((id) => current.includes(id));
  const toggle = (id: string) => {
    if (picked.includes(id)) setPending(picked.filter((one) => one !== id));
    else if (picked.length < MOST_PICKED) setPending([...picked, id]);
  };
  return (
    <DashboardSection
      title="Look"
      description="Generate candidates and pick 1–3 images of the same face. Every clip is generated from these."
      action={
        <Button
          variant="outline"
          size="sm"
          disabled={isMaking || generateLooks.isPending}
          isBusy={isMaking || generateLooks.isPending}
          onClick={() => generateLooks.mutate({ personaId, count: CANDIDATES })}
        >
          <Sparkles aria-hidden />
          {candidates.length > 0 ? 'More looks' : 'Generate looks'}
        </Button>
      }
    >
      <Failure error={generateLooks.error} />
      {failed && <p className="text-label text-warning">Last generation failed: {failed.error}</p>}
      <QueryView dense query={jobs} failure="Couldn't load the looks">
        {() =>
          candidates.length > 0 ? (
            <>
              <div className="grid grid-cols-2 gap-3 md:grid-cols-4">
                {candidates.map(({ id, url }) => (
                  <LookCandidate
                    key={id}
                    url={url}
                    isCurrent={current.includes(id)}
                    isPicked={picked.includes(id)}
                    onToggle={() => toggle(id)}
                  />
                ))}
              </div>
              <div className="flex items-center justify-end gap-3">
                <span className="text-label text-muted tabular-nums">
                  {picked.length}/{MOST_PICKED} selected
                </span>
                <Button
                  size="sm"
                  variant={pending ? 'default' : 'soft'}
                  disabled={picked.length === 0}
                  isBusy={setReferences.isPending}
                  onClick={() =>
                    setReferences.mutate(
                      { personaId, assetIds: [...picked] },
                      { onSuccess: () => setPending(null) },
                    )
                  }
                >
                  Use as look
                </Button>
              </div>
              <Failure error={setReferences.error} className="justify-end" />
            </>
          ) : (
            isMaking && (
              <p className="flex items-center gap-2 text-muted">
                <Spinner />
                Generating looks — about a minute.
              </p>
            )
          )
        }
      </QueryView>
    </DashboardSection>
  );
}

type LookCandidateProps = {
  url: string | undefined;
  isCurrent: boolean;
  isPicked: boolean;
  onToggle: () => void;
};

const LookCandidate = ({ url, isCurrent, isPicked, onToggle }: LookCandidateProps) => (
  <button
    type="button"
    aria-pressed={isPicked}
    aria-label="Candidate for the look"
    onClick={onToggle}
    className={cx(
      'relative aspect-4/5 overflow-hidden rounded-panel bg-muted',
      isPicked && 'outline-2 outline-offset-2 outline-info',
    )}
  >
    <img src={url} alt="" loading="lazy" className="size-full object-cover" />
    {isCurrent && (
      <Badge variant="muted" className="absolute top-2 left-2">
        Current
      </Badge>
    )}
    {isPicked && (
      <span className="absolute top-2 right-2 grid size-5 place-items-center rounded-full bg-info text-window">
        <Check aria-hidden className="size-3" strokeWidth={3} />
      </span>
    )}
  </button>
);
