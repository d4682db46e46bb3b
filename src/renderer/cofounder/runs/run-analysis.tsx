import { ChevronDown, Sparkles } from 'lucide-react';
import { appChoice } from '#renderer/data/app-labels.tsx';
import { appTitle, type UserApp } from '#renderer/data/user-apps.ts';
import { Button, type ButtonVariant } from '#renderer/ui/controls.tsx';
import { formatDate, formatRelativeTime } from '#renderer/ui/formatters.ts';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import { Picker } from '#renderer/ui/overlays/picker.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { CofounderErrorMessage } from '../cofounder-error.tsx';
import { useIsStoreMissing } from '../data/onboarding.ts';
import { useNextRunOf } from '../data/runs.ts';
import type { CofounderNavigation } from '../navigation.tsx';
import { AddModelKey, useIsModelKeyMissing } from '../settings/add-model-key.tsx';
import { ConnectStore } from './connect-store.tsx';
import type { Analysis } from './use-analysis.ts';

type RunAnalysisButtonProps = {
  disabled?: boolean;
  pending: boolean;
  variant?: ButtonVariant;
  onClick?: () => void;
  /** It opens a choice. */
  isMenu?: boolean;
};

export function RunAnalysisButton({
  disabled = false,
  pending,
  variant = 'outline',
  isMenu = false,
  ...rest
}: RunAnalysisButtonProps) {
  return (
    <Button variant={variant} size="sm" disabled={disabled} isBusy={pending} {...rest}>
      <Sparkles aria-hidden />
      Run analysis
      {isMenu && <ChevronDown aria-hidden />}
    </Button>
  );
}

const isBusy = ({ running, isWaiting }: Analysis) => isWaiting || running !== undefined;

type RunAnalysisProps = Pick<CofounderNavigation, 'openLink'> & {
  analysis: Analysis;
  /** One a product; of several the owner chooses. */
  apps: readonly UserApp[];
  variant?: ButtonVariant;
};

export function RunAnalysis({ analysis, apps, openLink, variant }: RunAnalysisProps) {
  const [app, ...others] = apps;
  const isKeyMissing = useIsModelKeyMissing();
  const isStoreMissing = useIsStoreMissing(app?.app_id);
  const nextRunOf = useNextRunOf();
  if (!app) return null;
  if (isKeyMissing) return <AddModelKey variant={variant ?? 'outline'} />;
  if (isStoreMissing)
    return <ConnectStore app={app} openLink={openLink} variant={variant ?? 'outline'} />;
  const look = { pending: isBusy(analysis), variant };
  if (others.length === 0) {
    const appId = String(app.app_id);
    const next = nextRunOf(appId);
    return (
      <>
        {next && !look.pending && (
          <span className="text-label whitespace-nowrap text-muted">
            Once a day: again from {formatDate(next)}
          </span>
        )}
        <RunAnalysisButton
          {...look}
          disabled={next !== null}
          onClick={() => analysis.start(appId)}
        />
      </>
    );
  }
  const choices = apps.map((one) => {
    const choice = appChoice(one);
    const next = nextRunOf(choice.value);
    return next ? { ...choice, isDisabled: true, note: <NextRun from={next} /> } : choice;
  });
  return (
    <Picker name="App" choices={choices} value={null} onChoose={analysis.start} align="end">
      {/* Those of all apps take a whole morning, and whatever else is asked for needn't wait for them. */}
      <RunAnalysisButton variant={variant} pending={analysis.isStarting} isMenu />
    </Picker>
  );
}

/** An app has one analysis in 24 hours. The names of apps need the room beside it. */
const NextRun = ({ from }: { from: string }) => (
  <span className="ml-auto text-label whitespace-nowrap" title="An app has one analysis a day">
    again {formatDate(from)}
  </span>
);

type AnalysisProgressProps = { analysis: Analysis; apps: ReadonlyMap<string, UserApp> };

/** What the co-founder does just now, or why the last analysis came to nothing. */
export function AnalysisProgress({ analysis, apps }: AnalysisProgressProps) {
  const { running, isWaiting, error } = analysis;
  if (running) {
    const app = apps.get(running.app_id ?? '');
    return (
      <Panel
        role="status"
        padding="sm"
        className="flex flex-row items-center gap-2.5 whitespace-nowrap"
      >
        <Spinner />
        <span className="font-medium">{app ? appTitle(app) : 'Analysis'}</span>
        <span className="truncate text-muted">{running.step ?? 'Starting…'}</span>
        <span className="ml-auto text-label text-faint">
          Started {formatRelativeTime(running.started_at)} · takes 3 to 8 minutes
        </span>
      </Panel>
    );
  }
  if (isWaiting) {
    return (
      <Panel role="status" padding="sm" className="flex flex-row items-center gap-2.5 text-muted">
        <Spinner />
        Waiting for its turn…
      </Panel>
    );
  }
  return <CofounderErrorMessage error={error} />;
}
