import { TextAreaField, TextField } from '#renderer/ui/field.tsx';
import { creatorHref, UGC_CREATORS_HREF, UgcLink } from '../../navigation.tsx';
import { editNode } from '../editor-store/store.ts';
import { CardText } from '../fields.tsx';
import { type NodeCardProps, StudioNodeShell, useNodeResult } from '../node-shell/shell.tsx';
import type { NodeSettingsProps } from '../node-view.ts';

export function OutputNode({ id, data, selected }: NodeCardProps<'output'>) {
  const { clipId, clipPersonaId } = useNodeResult(id) ?? {};
  return (
    <StudioNodeShell
      kind="output"
      {...{ id, data, selected }}
      foot={
        clipId ? (
          <>
            In the review queue.{' '}
            <UgcLink
              href={clipPersonaId ? creatorHref(clipPersonaId) : UGC_CREATORS_HREF}
              className="nodrag text-info hover:underline"
            >
              Approve in UGC
            </UgcLink>
          </>
        ) : (
          'Nothing is posted until you approve it in UGC Creators.'
        )
      }
    >
      <div className="p-3 pb-1">
        <CardText
          aria-label="Post caption"
          className="h-16"
          placeholder="Post caption (optional)"
          value={data.caption ?? ''}
          onChange={(event) => editNode(id, { caption: event.target.value })}
        />
      </div>
    </StudioNodeShell>
  );
}

export const OutputSettings = ({ data, update }: NodeSettingsProps<'output'>) => (
  <>
    <TextField label="Clip title" value={data.title} onChange={(text) => update({ title: text })} />
    <TextAreaField
      label="Caption"
      className="min-h-24"
      value={data.caption}
      onChange={(text) => update({ caption: text })}
    />
  </>
);
