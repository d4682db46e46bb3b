/** What one entry of the calendar is about. */

import type { ReactNode } from 'react';
import { platformLabel, type StorePlatform } from '#common/store-platform.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { formatDateLong } from '#renderer/ui/formatters.ts';
import { Eyebrow, Panel } from '#renderer/ui/layout/panel.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import { type AppTimelineEvent, type AppVersion, versionStatusKey } from '../app-versions-store.ts';
import { UnifiedDiff } from '../unified-diff.tsx';
import { type CalendarFeature, formatAppVersionLabel } from './entries.ts';

const inWords = (name: string) => name.replaceAll('_', ' ');

type ReleaseEventDialogProps = {
  platform: StorePlatform;
  feature: CalendarFeature | null;
  open: boolean;
  onOpenChange: (isOpen: boolean) => void;
  onOpenVersion: (version: AppVersion) => void;
};

export function ReleaseEventDialog({
  platform,
  feature,
  onOpenVersion,
  ...rest
}: ReleaseEventDialogProps) {
  if (!feature) return null;
  const { name, date, event, version, isStoreListingHint } = feature;
  return (
    <Dialog {...rest}>
      <DialogContent className="max-h-[85vh] max-w-xl">
        <DialogHeader>
          <DialogTitle>{name}</DialogTitle>
          <DialogDescription>{formatDateLong(date)}</DialogDescription>
        </DialogHeader>
        {isStoreListingHint && <StoreHint platform={platform} />}
        {event && <EventDetails event={event} />}
        {version && (
          <>
            <VersionDetails version={version} />
            <DialogFooter>
              <Button onClick={() => onOpenVersion(version)}>
                {version.status === 'draft' ? 'Edit draft' : 'Open version'}
              </Button>
            </DialogFooter>
          </>
        )}
      </DialogContent>
    </Dialog>
  );
}

const Badges = ({ children }: { children: ReactNode }) => (
  <div className="flex items-center gap-2 text-label text-muted">{children}</div>
);

const StoreHint = ({ platform }: { platform: StorePlatform }) => (
  <>
    <Badges>
      <Badge variant="muted">version release</Badge>
    </Badges>
    <p className="text-muted">
      This date comes from your live {platformLabel(platform)} listing (Last Update).{' '}
      {platform === 'google' ? (
        'Google Play does not tell of earlier releases: changes are noted from now on.'
      ) : (
        <>
          Run <strong className="font-semibold text-foreground">Refresh history</strong> to backfill
          release notes and metadata change history.
        </>
      )}
    </p>
  </>
);

function EventDetails({ event }: { event: AppTimelineEvent }) {
  const { kind, field, summary, body, before_value, after_value } = event;
  return (
    <>
      <Badges>
        <Badge variant="muted">{inWords(kind)}</Badge>
      </Badges>
      {summary && <p className="text-muted">{summary}</p>}
      {body && (
        <Panel tone="muted" padding="sm" className="grid gap-1">
          <Eyebrow>{kind === 'version_release' ? 'Release notes' : 'Details'}</Eyebrow>
          <p className="wrap-anywhere whitespace-pre-line">{body}</p>
        </Panel>
      )}
      {(before_value || after_value) && (
        <UnifiedDiff
          fileName={inWords(field || kind)}
          oldText={before_value}
          newText={after_value}
          className="shrink-0"
        />
      )}
    </>
  );
}

function VersionDetails({ version }: { version: AppVersion }) {
  const { rationale, aso_score_before, aso_score_after_estimated, evidence } =
    version.intelligence_json ?? {};
  const state = {
    released: 'Released draft',
    scheduled: version.target_date ? 'Scheduled' : 'Draft',
    draft: 'Draft',
  }[versionStatusKey(version)];
  return (
    <>
      <Badges>
        <Badge variant="muted">{state}</Badge>
        {formatAppVersionLabel(version)}
      </Badges>
      {rationale && <p className="wrap-anywhere whitespace-pre-line">{rationale}</p>}
      {aso_score_before !== undefined && aso_score_after_estimated !== undefined && (
        <p className="text-muted tabular-nums">
          ASO score estimate: {aso_score_before} → {aso_score_after_estimated}
        </p>
      )}
      {evidence && evidence.length > 0 && (
        <section className="grid gap-1">
          <Eyebrow>Evidence</Eyebrow>
          <ul className="grid list-disc gap-1 pl-4">
            {evidence.map(({ title, summary }) => (
              <li key={title}>
                <strong className="font-semibold">{title}</strong>
                {summary && ` — ${summary}`}
              </li>
            ))}
          </ul>
        </section>
      )}
    </>
  );
}
