/** Takes a product, or one of its store builds, off the user's list. */

import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { platformLabel, type StorePlatform } from '#common/store-platform.ts';
import { THIS_MACHINE } from '#renderer/data/machine.ts';
import {
  appTitle,
  normalizePlatform,
  removeUserAppByRowId,
  type UserApp,
} from '#renderer/data/user-apps.ts';
import { Failure } from '#renderer/ui/failure.tsx';
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from '#renderer/ui/overlays/alert-dialog.tsx';
import { getErrorMessage } from '#renderer/ui/states.tsx';

type Product = {
  userId: string;
  /** The row that the page stands for. */
  app: UserApp;
  siblings: readonly UserApp[];
  onAppsChanged: () => Promise<void>;
  onAppRemoved: (rowId?: string) => void;
  /** Of a build beside `app`. */
  onPlatformRemoved: (platform: StorePlatform) => void;
};

export async function removeApp(
  { userId, app, siblings, onAppsChanged, onAppRemoved }: Product,
  removeRow = removeUserAppByRowId,
): Promise<void> {
  const others = siblings.filter(({ id }) => id !== app.id);
  try {
    // The page's own row goes last, so that a failure finds the page there for another try.
    for (const { id } of [...others, app]) await removeRow(userId, id);
  } finally {
    await onAppsChanged();
  }
  onAppRemoved();
}

export async function removeLinkedPlatform(
  { userId, app, siblings, onAppsChanged, onAppRemoved, onPlatformRemoved }: Product,
  target: UserApp,
  removeRow = removeUserAppByRowId,
): Promise<void> {
  const remaining = siblings.filter(({ id }) => id !== target.id);
  await removeRow(userId, target.id);
  await onAppsChanged();
  if (target.id === app.id) onAppRemoved(remaining[0]?.id);
  else onPlatformRemoved(normalizePlatform(target.platform));
}

/** What is asked about: the whole app, or one build of it. */
type Target = 'app' | UserApp;

export function useRemoval(product: Product) {
  const [target, setTarget] = useState<Target | null>(null);
  const removing = useMutation({
    mutationFn: (chosen: Target) =>
      chosen === 'app' ? removeApp(product) : removeLinkedPlatform(product, chosen),
    onSuccess: () => setTarget(null),
  });
  return {
    title: appTitle(product.app),
    target,
    ask: (chosen: Target) => {
      removing.reset();
      setTarget(chosen);
    },
    cancel: () => setTarget(null),
    confirm: () => target && removing.mutate(target),
    isRemoving: removing.isPending,
    error: removing.error && (getErrorMessage(removing.error) ?? 'Failed to remove app.'),
  };
}

export type Removal = ReturnType<typeof useRemoval>;

export function RemovalDialog({ removal }: { removal: Removal }) {
  const { title, target, isRemoving, error } = removal;
  const name =
    target && target !== 'app'
      ? `the ${platformLabel(normalizePlatform(target.platform))} build of ${title}`
      : title;
  return (
    <AlertDialog
      open={target !== null}
      onOpenChange={(isOpen) => !isOpen && !isRemoving && removal.cancel()}
    >
      <AlertDialogContent size="sm">
        <AlertDialogHeader>
          <AlertDialogTitle>Remove {name}?</AlertDialogTitle>
          <AlertDialogDescription>
            It leaves your list. Its figures on {THIS_MACHINE} and the app in its store stay.
          </AlertDialogDescription>
        </AlertDialogHeader>
        <Failure error={error} />
        <AlertDialogFooter>
          <AlertDialogCancel disabled={isRemoving}>Cancel</AlertDialogCancel>
          <AlertDialogAction
            variant="destructive"
            disabled={isRemoving}
            onClick={(event) => {
              // It closes once the app is gone.
              event.preventDefault();
              removal.confirm();
            }}
          >
            {isRemoving ? 'Removing…' : 'Remove'}
          </AlertDialogAction>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}
