import { Check, Copy } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Button } from './controls.tsx';

/** Answers whether the text is in the clipboard: the browser may refuse. */
export async function copyText(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    return false;
  }
}

const SHOWN_MS = 2000;

/** Copies at each call, and tells for a moment that it has. */
export function useCopy(text: string): { isCopied: boolean; copy: () => Promise<void> } {
  const [copies, setCopies] = useState(0);
  useEffect(() => {
    if (copies === 0) return;
    const timer = setTimeout(() => setCopies(0), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [copies]);
  const copy = async () => {
    if (await copyText(text)) setCopies((count) => count + 1);
  };
  return { isCopied: copies > 0, copy };
}

/** `label` names what is copied. */
export function CopyButton({ text, label }: { text: string; label: string }) {
  const { isCopied, copy } = useCopy(text);
  return (
    <Button
      variant="ghost"
      size="icon-xs"
      aria-label={isCopied ? 'Copied' : `Copy ${label}`}
      title={isCopied ? 'Copied' : 'Copy'}
      onClick={copy}
    >
      {isCopied ? <Check aria-hidden className="text-success" /> : <Copy aria-hidden />}
    </Button>
  );
}
