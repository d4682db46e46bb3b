import { UserRound } from 'lucide-react';
import { DEFAULT_VOICE } from '#common/media-models/voices.ts';
import type { PersonaSummary, PublicPersona } from '#common/ugc.ts';
import {
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '#renderer/ui/controls.tsx';
import { LoadFailure } from '#renderer/ui/query-view.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import { usePersonas } from '../../data/queries.ts';
import { UGC_CREATORS_HREF, UgcLink } from '../../navigation.tsx';
import { editNode, useStudioStore } from '../editor-store/store.ts';
import { voiceLabel } from '../fields.tsx';
import { type NodeCardProps, StudioNodeShell } from '../node-shell/shell.tsx';

const LINK = 'nodrag inline text-left text-info hover:underline';
const MAX_DETAILS = 6;

export function PersonaNode({ id, data, selected }: NodeCardProps<'persona'>) {
  const { personaId } = data;
  const query = usePersonas();
  const { data: personas } = query;
  const summary = useStudioStore((state) => state.personas[personaId ?? '']);
  const listed = personas?.find((persona) => persona.id === personaId);
  const offered = personas?.filter((one) => one === listed || one.status !== 'archived');
  return (
    <StudioNodeShell kind="persona" {...{ id, data, selected }}>
      <div className="grid grid-cols-1 gap-2 p-3">
        {offered?.length === 0 ? (
          <p className="text-label text-muted">
            No creators yet.{' '}
            <span className="whitespace-nowrap">
              <UgcLink href={UGC_CREATORS_HREF} className={LINK}>
                Create a persona in UGC
              </UgcLink>
              .
            </span>
          </p>
        ) : (
          <Select
            value={personaId}
            onValueChange={(chosen) => editNode(id, { personaId: chosen || null })}
          >
            <SelectTrigger aria-label="Creator" className="nodrag w-full">
              <SelectValue placeholder="Pick a creator">
                {personaId ? (listed?.name ?? summary?.name ?? 'Pick a creator') : undefined}
              </SelectValue>
            </SelectTrigger>
            <SelectContent>
              {offered?.map((persona) => {
                const hasLook = persona.referenceAssetIds.length > 0;
                return (
                  <SelectItem key={persona.id} value={persona.id} disabled={!hasLook}>
                    {persona.name}
                    {!hasLook && ' (needs look)'}
                  </SelectItem>
                );
              })}
            </SelectContent>
          </Select>
        )}
        <LoadFailure query={query} what="your creators" />
        {personaId && <Chosen summary={summary} listed={listed} />}
      </div>
    </StudioNodeShell>
  );
}

type ChosenProps = { summary: PersonaSummary | undefined; listed: PublicPersona | undefined };

/** A creator picked a moment ago isn't among the file's summaries yet. */
function Chosen({ summary, listed }: ChosenProps) {
  const cover = summary?.coverUrl ?? listed?.coverUrl;
  const details = (summary?.signatureDetails ?? listed?.signatureDetails ?? []).slice(
    0,
    MAX_DETAILS,
  );
  const looks = summary?.referenceUrls ?? [];
  const voiceId = listed?.voiceId ?? summary?.voiceId;
  const voice = voiceId ? voiceLabel(voiceId) : `${voiceLabel(DEFAULT_VOICE)} (fallback)`;
  return (
    <>
      <div className="flex gap-2.5">
        <span className="grid size-16 shrink-0 place-items-center overflow-hidden rounded-control bg-muted text-muted">
          {cover ? (
            <img src={cover} alt="" draggable={false} className="size-full object-cover" />
          ) : (
            <UserRound aria-hidden className="size-5" />
          )}
        </span>
        <div className="min-w-0 flex-1">
          <p className="truncate font-medium">{summary?.name ?? listed?.name ?? 'Persona'}</p>
          {looks.length > 1 ? (
            <div className="mt-1 flex gap-1">
              {looks.slice(1, 5).map((url) => (
                <img
                  key={url}
                  src={url}
                  alt=""
                  draggable={false}
                  className="size-9 rounded-control object-cover"
                />
              ))}
            </div>
          ) : (
            <p className="line-clamp-2 text-label text-muted">
              {listed?.bio || 'Look and voice come from this persona.'}
            </p>
          )}
        </div>
      </div>
      {details.length > 0 && (
        <ul
          aria-label="Signature details"
          className="flex max-h-11 flex-wrap gap-1 overflow-hidden"
        >
          {details.map((detail) => (
            <li key={detail} className="max-w-full">
              <Badge variant="muted" size="sm" title={detail} className="max-w-full truncate">
                {detail}
              </Badge>
            </li>
          ))}
        </ul>
      )}
      <p className="flex gap-1 text-label text-muted">
        <span className="truncate" title={voice}>
          Voice: {voice}
        </span>
        ·
        <UgcLink href={UGC_CREATORS_HREF} className={LINK}>
          Change
        </UgcLink>
      </p>
    </>
  );
}
