import { Check } from 'lucide-react';
import { useState } from 'react';

const SHOWN_MS = 2500;

/** Shows for a moment after a save; a second save within that moment starts it anew. */
export function useSavedMark(): [isShown: boolean, show: () => void] {
  const [savedAt, setSavedAt] = useState<number | null>(null);
  const show = () => {
    const now = Date.now();
    setSavedAt(now);
    setTimeout(() => setSavedAt((latest) => (latest === now ? null : latest)), SHOWN_MS);
  };
  return [savedAt !== null, show];
}

export function SavedMark() {
  return (
    <span role="status" className="flex items-center gap-1.5 text-label text-success">
      <Check aria-hidden className="size-3.5" />
      Saved
    </span>
  );
}
