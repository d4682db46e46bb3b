import { X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { desktop } from '#renderer/data/bridge.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { FeedbackBanner } from '#renderer/ui/states.tsx';

/** What the main process must tell the user, until the user has read it. */
export function Notices() {
  const [notices, setNotices] = useState<readonly string[]>([]);
  useEffect(() => {
    const { takeNotices, onNotice } = desktop();
    const take = async () => {
      const taken = await takeNotices();
      if (taken.length > 0) setNotices((known) => [...known, ...taken]);
    };
    void take();
    return onNotice(take);
  }, []);
  if (notices.length === 0) return null;
  return (
    <div className="grid gap-2 px-3 pt-3">
      {notices.map((notice) => (
        <FeedbackBanner key={notice} tone="warning">
          <span className="flex items-center justify-between gap-3">
            {notice}
            <Button
              variant="ghost"
              size="icon-xs"
              className="-my-1.5 shrink-0"
              aria-label="Dismiss"
              onClick={() => setNotices((known) => known.filter((other) => other !== notice))}
            >
              <X aria-hidden />
            </Button>
          </span>
        </FeedbackBanner>
      ))}
    </div>
  );
}
