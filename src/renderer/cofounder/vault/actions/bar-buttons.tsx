/** The vault's actions that need no dialog, and the look of all of them. */

import { ChevronDown, Download, Sparkles } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import type { Icon } from '#renderer/ui/icon.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '#renderer/ui/overlays/menu.tsx';
import { Tooltip, TooltipContent, TooltipTrigger } from '#renderer/ui/overlays/tooltip.tsx';
import { saveFile } from '#renderer/ui/save-file.ts';
import { useExportMemory, type useTriggerReflection } from '../../data/memory.ts';

type TooltipButtonProps = {
  label: string;
  icon: Icon;
  tip: ReactNode;
  isBusy?: boolean;
  onClick: () => void;
};

export function TooltipButton({
  label,
  icon: Mark,
  tip,
  isBusy = false,
  onClick,
}: TooltipButtonProps) {
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Button variant="outline" size="sm" isBusy={isBusy} onClick={onClick}>
          <Mark aria-hidden />
          {label}
        </Button>
      </TooltipTrigger>
      <TooltipContent className="max-w-64">{tip}</TooltipContent>
    </Tooltip>
  );
}

type Reflection = ReturnType<typeof useTriggerReflection>;

/** A pass that failed is an answer, too. */
export const reflectionFailure = ({ error, data }: Reflection): string | null =>
  error?.message ?? (data?.status === 'failed' ? (data.error ?? 'It failed') : null);

type ReflectButtonProps = { appId: string | null; reflection: Reflection };

export function ReflectButton({ appId, reflection }: ReflectButtonProps) {
  const { mutate, isPending, data } = reflection;
  const done = data?.status === 'completed' && `Done (${data.factsCreated}+${data.factsPromoted})`;
  return (
    <TooltipButton
      icon={Sparkles}
      label={isPending ? 'Reflecting…' : done || 'Reflect now'}
      tip="Distill recent measured outcomes into stable memory facts. Runs weekly automatically — hit this for an instant pass after a big experiment landed."
      isBusy={isPending}
      onClick={() => mutate({ appId })}
    />
  );
}

const FORMATS = [
  { format: 'json', label: 'JSON (re-importable)' },
  { format: 'markdown', label: 'Markdown (human-readable)' },
] as const;

export function ExportButton({ appId }: { appId: string | null }) {
  const [isOpen, setOpen] = useState(false);
  const { mutate, isPending, error } = useExportMemory();
  const exportAs = (format: 'json' | 'markdown') =>
    mutate(
      { format, ...(appId && { appId }) },
      {
        onSuccess: ({ filename, content, contentType }) => {
          saveFile(filename, content, contentType);
          setOpen(false);
        },
      },
    );
  return (
    <DropdownMenu open={isOpen} onOpenChange={setOpen}>
      <DropdownMenuTrigger asChild>
        <Button variant="outline" size="sm" isBusy={isPending}>
          <Download aria-hidden />
          Export
          <ChevronDown aria-hidden />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        {FORMATS.map(({ format, label }) => (
          <DropdownMenuItem
            key={format}
            disabled={isPending}
            onSelect={(event) => {
              // Stays until the file is there.
              event.preventDefault();
              exportAs(format);
            }}
          >
            {label}
          </DropdownMenuItem>
        ))}
        <Failure error={error} className="max-w-56 p-2" />
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
