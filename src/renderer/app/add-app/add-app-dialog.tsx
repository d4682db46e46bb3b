import { ArrowLeft, CircleCheck, PencilRuler, Store } from 'lucide-react';
import { useState } from 'react';
import type { LocalConnection } from '#bridge/connections.ts';
import { providerLabel } from '#common/providers.ts';
import { accountOfStore, parseStorePlatform } from '#common/store-platform.ts';
import { isConnected } from '#renderer/app-stores/local-data/sync-action.tsx';
import { useAddAppDialog } from '#renderer/data/add-app-context.tsx';
import {
  appTitle,
  type NewUserApp,
  type UserApp,
  useAddUserApp,
} from '#renderer/data/user-apps.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Failure } from '#renderer/ui/failure.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { AppIconThumb, getErrorMessage } from '#renderer/ui/states.tsx';
import { EMPTY_DRAFT } from './app-draft.ts';
import { LiveAppStep } from './live-app-step.tsx';
import { ManualAppStep } from './manual-app-step.tsx';
import { OptionCard } from './option-card.tsx';

const STEPS = ['Get Started', 'Add App', 'Done'] as const;

type AddAppDialogProps = {
  userId: string;
  /** Every store build that is in the list. */
  existingApps: readonly UserApp[];
  /** Called once, when the dialog closes after an add. */
  onAppAdded: (app: UserApp, options: { navigate: boolean }) => void;
  connections: readonly LocalConnection[];
  /** Opens the form for the provider's keys. */
  onConnect: (provider: string) => void;
};

export function AddAppDialog({
  userId,
  existingApps,
  onAppAdded,
  connections,
  onConnect,
}: AddAppDialogProps) {
  const dialog = useAddAppDialog();
  const [addedApp, setAddedApp] = useState<UserApp | null>(null);
  if (!dialog) return null;

  function close() {
    dialog?.setOpen(false);
    setAddedApp(null);
    if (addedApp) onAppAdded(addedApp, { navigate: false });
  }

  // What the dialog holds goes with its content, so it always opens empty.
  return (
    <Dialog open={dialog.open} onOpenChange={(open) => !open && close()}>
      <DialogContent
        // A press beside the dialog must not throw away what was typed.
        onInteractOutside={(event) => event.preventDefault()}
      >
        <Steps
          userId={userId}
          existingApps={existingApps}
          addedApp={addedApp}
          onAdded={setAddedApp}
          onAnother={() => setAddedApp(null)}
          connections={connections}
          onConnect={(provider) => {
            close();
            onConnect(provider);
          }}
          onClose={close}
        />
      </DialogContent>
    </Dialog>
  );
}

type StepsProps = Omit<AddAppDialogProps, 'onAppAdded'> & {
  addedApp: UserApp | null;
  onAdded: (app: UserApp) => void;
  /** Leads back to where the last one was found. */
  onAnother: () => void;
  onClose: () => void;
};

function Steps({ userId, existingApps, addedApp, onAdded, ...next }: StepsProps) {
  const [isLive, setIsLive] = useState<boolean | null>(null);
  const [isChoosing, setIsChoosing] = useState(true);
  const [draft, setDraft] = useState(EMPTY_DRAFT);
  const [error, setError] = useState<string | null>(null);
  const [addingId, setAddingId] = useState<string | null>(null);
  const { mutateAsync: addUserApp } = useAddUserApp(userId);
  const step = addedApp ? 2 : isChoosing ? 0 : 1;

  async function add(app: NewUserApp, id: string) {
    setError(null);
    setAddingId(id);
    try {
      onAdded(await addUserApp(app));
      setDraft(EMPTY_DRAFT);
    } catch (failure) {
      setError(getErrorMessage(failure) ?? 'Failed to add app.');
    } finally {
      setAddingId(null);
    }
  }

  function choose(live: boolean) {
    setIsLive(live);
    setIsChoosing(false);
    setError(null);
  }

  const back = (
    <Button
      variant="ghost"
      size="sm"
      disabled={addingId !== null}
      onClick={() => setIsChoosing(true)}
      className="w-fit"
    >
      <ArrowLeft aria-hidden />
      Back
    </Button>
  );
  return (
    <>
      <DialogHeader>
        <DialogTitle>Add an app</DialogTitle>
        <DialogDescription asChild>
          <StepList step={step} />
        </DialogDescription>
      </DialogHeader>
      <Failure error={error} />
      {step === 0 && <ModeChoice isLive={isLive} onChoose={choose} />}
      {step === 1 && isLive && (
        <>
          <LiveAppStep existingApps={existingApps} addingId={addingId} onAdd={add} />
          {back}
        </>
      )}
      {step === 1 && !isLive && (
        <ManualAppStep
          draft={draft}
          onChange={setDraft}
          isAdding={addingId !== null}
          onAdd={(app) => add(app, 'manual')}
          onError={setError}
          back={back}
        />
      )}
      {addedApp && <Done app={addedApp} {...next} />}
    </>
  );
}

function StepList({ step }: { step: number }) {
  return (
    <ol className="flex gap-4 text-label">
      {STEPS.map((name, index) => (
        <li
          key={name}
          aria-current={index === step ? 'step' : undefined}
          className={cx(
            'flex items-center gap-1.5',
            index === step ? 'font-medium text-foreground' : 'text-muted',
          )}
        >
          <span
            aria-hidden
            className="grid size-4 place-items-center rounded-full bg-border text-caption tabular-nums"
          >
            {index + 1}
          </span>
          {name}
        </li>
      ))}
    </ol>
  );
}

type ModeChoiceProps = { isLive: boolean | null; onChoose: (isLive: boolean) => void };

function ModeChoice({ isLive, onChoose }: ModeChoiceProps) {
  return (
    <div className="grid gap-3 sm:grid-cols-2">
      <OptionCard
        badge="Live"
        icon={Store}
        iconColor="text-success"
        iconBg="bg-success/12"
        title="In a store"
        description="Find it in the App Store or Google Play by name, link or id."
        buttonLabel="Find my app"
        isActive={isLive === true}
        onClick={() => onChoose(true)}
      />
      <OptionCard
        badge="Development"
        icon={PencilRuler}
        iconColor="text-warning"
        iconBg="bg-warning/12"
        title="Not live yet"
        description="Describe an app that you are still building."
        buttonLabel="Describe my app"
        isActive={isLive === false}
        onClick={() => onChoose(false)}
      />
    </div>
  );
}

type DoneProps = Pick<StepsProps, 'connections' | 'onConnect' | 'onAnother' | 'onClose'> & {
  app: UserApp;
};

/** Leads on to the store's account, where the app's figures come from. */
function Done({ app, connections, onConnect, onAnother, onClose }: DoneProps) {
  const provider = accountOfStore(parseStorePlatform(app.platform));
  const isStoreMissing = app.is_live !== false && !isConnected(provider, connections);
  return (
    <div role="status" className="grid justify-items-center gap-2 py-6 text-center">
      <span className="relative">
        <AppIconThumb src={app.app_icon_url} isLive={app.is_live} className="size-12" />
        <CircleCheck
          aria-hidden
          className="absolute -right-1.5 -bottom-1.5 size-5 rounded-full bg-raised text-success"
        />
      </span>
      <h3 className="mt-1 text-section">{appTitle(app)} is in your list</h3>
      <p className="text-muted">
        {isStoreMissing
          ? `Its downloads, proceeds and reviews come from ${providerLabel(provider)}.`
          : 'You find it at the top of the sidebar.'}
      </p>
      <div className="mt-3 flex gap-2">
        {isStoreMissing && (
          <Button autoFocus onClick={() => onConnect(provider)}>
            Connect {providerLabel(provider)}
          </Button>
        )}
        <Button
          variant={isStoreMissing ? 'ghost' : 'default'}
          autoFocus={!isStoreMissing}
          onClick={onClose}
        >
          Done
        </Button>
        <Button variant="outline" onClick={onAnother}>
          Add another
        </Button>
      </div>
    </div>
  );
}
