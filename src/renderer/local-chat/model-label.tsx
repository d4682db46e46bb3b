import { Bot } from 'lucide-react';
import type { ComponentProps } from 'react';
import { DeepSeek, Kimi, Qwen } from '#renderer/ui/brand-marks.tsx';

const FAMILIES = { deepseek: DeepSeek, qwen: Qwen, kimi: Kimi } as const;

/** Fine-tuned ones bear their family's name somewhere in theirs. */
const markOf = (model: string) =>
  Object.entries(FAMILIES).find(([family]) => model.toLowerCase().includes(family))?.[1];

function LocalLlmModelIcon({ model, ...rest }: ComponentProps<'svg'> & { model: string }) {
  const Mark = markOf(model);
  return Mark ? <Mark {...rest} /> : <Bot aria-hidden {...rest} />;
}

export function LocalLlmModelLabel({ model }: { model: string }) {
  return (
    <span className="inline-flex min-w-0 items-center gap-1.5">
      <LocalLlmModelIcon model={model} className="size-3.5 shrink-0" />
      <span title={model} className="truncate">
        {model}
      </span>
    </span>
  );
}
