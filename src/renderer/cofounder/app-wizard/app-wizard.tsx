/** From the link of an app to a co-founder that works on it, in three steps over the whole window. */

import { ChevronRight, X } from 'lucide-react';
import { Dialog } from 'radix-ui';
import { type ReactNode, useState } from 'react';
import { platformLabel } from '#common/store-platform.ts';
import { useSession } from '#renderer/data/session.ts';
import { StoreAppFinder, type StorePlace } from '#renderer/data/store-app-finder.tsx';
import { type StoreHit, StoreHitRow } from '#renderer/data/store-hits.tsx';
import { useLiveApps } from '#renderer/data/user-apps.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import { useReturnFocus } from '#renderer/ui/overlays/focus.tsx';
import { Badge, Progress } from '#renderer/ui/states.tsx';
import { HOME_NAV, useCofounderNav } from '../navigation.tsx';
import { ResultStep } from './result-step.tsx';
import { type PickedApp, pickedApp, type SetUpApp, useSetup } from './use-setup.ts';

const TOTAL_STEPS = 3;

export function AppWizardOverlay({ onClose }: { onClose: () => void }) {
  const { opener, onCloseAutoFocus } = useReturnFocus();
  return (
    <Dialog.Root open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <Dialog.Portal>
        <Dialog.Content
          onCloseAutoFocus={onCloseAutoFocus}
          aria-describedby={undefined}
          aria-labelledby={undefined}
          aria-label="Launchmate setup wizard"
          className="fixed inset-0 z-50 flex flex-col bg-window transition-opacity duration-200 outline-none starting:opacity-0"
        >
          {opener}
          <header className="flex h-12 shrink-0 items-center justify-between border-b border-border pr-3 pl-6">
            <Dialog.Title className="text-title">App Wizard</Dialog.Title>
            <Dialog.Close asChild>
              <Button variant="ghost" size="icon-sm" aria-label="Close">
                <X aria-hidden />
              </Button>
            </Dialog.Close>
          </header>
          <div className="min-h-0 flex-1 overflow-y-auto">
            <div className="mx-auto grid max-w-xl gap-6 px-6 py-12">
              <WizardFlow onClose={onClose} />
            </div>
          </div>
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

function WizardFlow({ onClose }: { onClose: () => void }) {
  const { navigate } = useCofounderNav();
  const [place, setPlace] = useState<StorePlace>({ platform: 'apple', country: 'us' });
  const { userId } = useSession();
  const { data: apps = [] } = useLiveApps(userId);
  /** Until the owner chooses another one, the app that was added last. */
  const [chosen, setPicked] = useState<PickedApp | null>();
  const newest = apps.at(-1);
  const picked = chosen === undefined && newest ? pickedApp(newest) : chosen;
  const [done, setDone] = useState<SetUpApp | null>(null);
  const setup = useSetup();
  const startAgain = () => {
    setPicked(null);
    setDone(null);
    setup.reset();
  };

  if (picked && done) {
    return (
      <>
        <ProgressHeader step={3} />
        <ResultStep
          app={picked}
          {...done}
          onDone={() => {
            onClose();
            navigate(HOME_NAV);
          }}
          onAddAnother={startAgain}
        />
      </>
    );
  }
  if (picked) {
    return (
      <>
        <ProgressHeader step={2} />
        <ConfirmStep
          app={picked}
          busy={setup.isPending}
          error={setup.error && (setup.error.message || 'Failed to set up co-founder.')}
          onBack={startAgain}
          onConfirm={() => setup.mutate(picked, { onSuccess: setDone })}
        />
      </>
    );
  }
  return (
    <>
      <ProgressHeader step={1} />
      <StepHeading title="Find your app">
        Search for it, or paste its link from the App Store or Google Play.
      </StepHeading>
      <StoreAppFinder
        place={place}
        onPlaceChange={setPlace}
        rowOf={(hit) => (
          <AppRow key={hit.id} hit={hit} onSelect={() => setPicked({ hit, ...place })} />
        )}
      />
    </>
  );
}

const ProgressHeader = ({ step }: { step: number }) => (
  <div className="grid gap-2">
    <p className="text-label text-muted">
      Step {step} of {TOTAL_STEPS}
    </p>
    <div aria-hidden className="grid grid-cols-3 gap-1.5">
      {[1, 2, 3].map((place) => (
        <Progress key={place} value={place <= step ? 100 : 0} className="h-0.5" />
      ))}
    </div>
  </div>
);

export const StepHeading = ({ title, children }: { title: string; children: ReactNode }) => (
  <div className="grid gap-1">
    <h2 className="text-headline">{title}</h2>
    <p className="text-muted">{children}</p>
  </div>
);

const AppRow = ({ hit, onSelect }: { hit: StoreHit; onSelect: () => void }) => (
  <StoreHitRow
    hit={hit}
    action={
      <Button variant="outline" size="sm" aria-label={`Choose ${hit.title}`} onClick={onSelect}>
        Choose
        <ChevronRight aria-hidden />
      </Button>
    }
  />
);

type ConfirmStepProps = {
  app: PickedApp;
  busy: boolean;
  error: string | null;
  onBack: () => void;
  onConfirm: () => void;
};

function ConfirmStep({ app, busy, error, onBack, onConfirm }: ConfirmStepProps) {
  const { hit, platform, country } = app;
  return (
    <>
      <StepHeading title="Confirm your app">
        We'll track this app, discover competitors and keywords, and prepare your co-founder
        briefing.
      </StepHeading>
      <Panel tone="default" padding="none" className="px-4 py-1">
        <ul>
          <StoreHitRow
            hit={hit}
            action={
              <span className="flex gap-1.5">
                <Badge variant="muted">{platformLabel(platform)}</Badge>
                <Badge variant="muted">{country.toUpperCase()}</Badge>
              </span>
            }
          />
        </ul>
      </Panel>
      <Failure error={error} />
      <footer className="flex gap-2">
        <Button autoFocus isBusy={busy} onClick={onConfirm}>
          {busy ? 'Setting up…' : 'Set up my co-founder'}
        </Button>
        <Button variant="ghost" disabled={busy} onClick={onBack}>
          Choose another
        </Button>
      </footer>
    </>
  );
}
