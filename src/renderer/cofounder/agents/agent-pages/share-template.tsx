import { Share2 } from 'lucide-react';
import { useState } from 'react';
import type { SpecialistAgentId } from '#common/cofounder-preferences.ts';
import { fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { TextField } from '#renderer/ui/field.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { usePublishAgentTemplate } from '../../data/agent-templates.ts';
import { findAgent } from '../agent-catalog.tsx';
import { readAgentConnectors } from './installs.ts';

type ShareTemplateProps = {
  agentId: SpecialistAgentId;
  instructions: string;
  config: LooseRecord | undefined;
};

/** Offers the agent's set-up to all owners. */
export function ShareTemplateButton({ agentId, instructions, config }: ShareTemplateProps) {
  const [isOpen, setOpen] = useState(false);
  const [slug, setSlug] = useState('');
  const { mutate, isPending, error, reset } = usePublishAgentTemplate();
  const open = (next: boolean) => {
    reset();
    setOpen(next);
  };
  const share = () => {
    const agent = findAgent(agentId);
    const anyName = `${agentId}-${Date.now().toString(36)}`.replaceAll('_', '-');
    const template = {
      slug: slug.trim() || anyName,
      title: `${agent?.title ?? agentId} — shared`,
      description: agent?.summary ?? '',
      solution: agent?.category ?? 'Growth',
      baseAgentId: agentId,
      instructions,
      suggestedIntegrations: readAgentConnectors(config),
      suggestedTriggers: fieldsOf(config?.triggers),
      isPublic: true,
    };
    mutate(template, { onSuccess: () => setOpen(false) });
  };
  return (
    <>
      <Button variant="outline" size="sm" onClick={() => open(true)}>
        <Share2 aria-hidden />
        Share as template
      </Button>
      <Dialog open={isOpen} onOpenChange={open}>
        <DialogContent>
          <DialogHeader>
            <DialogTitle>Share as template</DialogTitle>
            <DialogDescription>
              Everybody can read its instructions, and start an agent of their own from them.
            </DialogDescription>
          </DialogHeader>
          <TextField
            label="Name in its address"
            hint="Optional: letters, digits and hyphens."
            value={slug}
            onChange={setSlug}
          />
          <Failure error={error} otherwise="Publish failed" />
          <DialogFooter>
            <Button isBusy={isPending} onClick={share}>
              Share
            </Button>
          </DialogFooter>
        </DialogContent>
      </Dialog>
    </>
  );
}
