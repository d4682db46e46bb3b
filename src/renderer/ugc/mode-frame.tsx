import type { ReactNode } from 'react';
import type { FfmpegInfo } from '#common/ugc.ts';
import { hostedService } from '#renderer/data/bridge.ts';
import { isMac, THIS_MACHINE } from '#renderer/data/machine.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { BANNER_STRIP, FeedbackBanner, LoadingState } from '#renderer/ui/states.tsx';
import { useUgcLocalEvents } from './data/events.ts';
import { useUgcMode } from './data/mode.tsx';
import { useUgcLocalStatus } from './data/queries.ts';
import { useUgcHost } from './navigation.tsx';

/** No page asks for anything before it is known of whom. */
export function UgcModeFrame({ className, children }: { className?: string; children: ReactNode }) {
  const { data: mode, isPending } = useUgcMode();
  useUgcLocalEvents();
  if (isPending) return <LoadingState size="page" />;
  return (
    <div className={cx('flex flex-col', className)}>
      {mode === 'local' && <LocalReadiness />}
      <div className="min-h-0 flex-1">{children}</div>
    </div>
  );
}

/** What is still missing on this machine. */
function LocalReadiness() {
  const { data: status, error } = useUgcLocalStatus();
  const { openUgcSettings } = useUgcHost();
  if (error && !status) {
    return (
      <Notice>
        Local UGC isn't available in this build yet ({error.message || 'no local runtime'}).
        {!hostedService().isLocal && ' Switch to Cloud to keep going.'}
      </Notice>
    );
  }
  if (!status || (status.falKey && status.ffmpeg.ok)) return null;
  return (
    <Notice>
      {!status.falKey && (
        <div className="flex items-center justify-between gap-4">
          Add your fal key to generate locally.
          {openUgcSettings && (
            <Button variant="outline" size="xs" onClick={openUgcSettings}>
              Open Settings
            </Button>
          )}
        </div>
      )}
      {!status.ffmpeg.ok && <p>{encoderNotice(status.ffmpeg)}</p>}
    </Notice>
  );
}

const Notice = ({ children }: { children: ReactNode }) => (
  <FeedbackBanner tone="warning" className={BANNER_STRIP}>
    {children}
  </FeedbackBanner>
);

function encoderNotice({ version }: FfmpegInfo): string {
  const reason = version ? "Your ffmpeg can't draw captions" : "ffmpeg wasn't found";
  const help = isMac
    ? 'Install ffmpeg-full with Homebrew.'
    : 'Install ffmpeg with your system’s package manager.';
  return `${reason}, so Final edits can't render on ${THIS_MACHINE}. ${help}`;
}
