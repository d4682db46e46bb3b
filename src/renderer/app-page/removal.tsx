/** Takes a product, or one of its store builds, off the user's list. */

import { platformLabel, type StorePlatform } from '#common/store-platform.ts';
import { THIS_MACHINE } from '#renderer/data/machine.ts';
import {
  appTitle,
  normalizePlatform,
  removeUserAppByRowId,
  type UserApp,
} from '#renderer/data/user-apps.ts';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';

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
export type RemovalTarget = 'app' | UserApp;

type RemovalDialogProps = { product: Product; target: RemovalTarget | null; onClose: () => void };

export function RemovalDialog({ product, target, onClose }: RemovalDialogProps) {
  const title = appTitle(product.app);
  const name =
    target && target !== 'app'
      ? `the ${platformLabel(normalizePlatform(target.platform))} build of ${title}`
      : title;
  return (
    <ConfirmDialog
      isOpen={target !== null}
      onClose={onClose}
      title={`Remove ${name}?`}
      description={`It leaves your list. Its figures on ${THIS_MACHINE} and the app in its store stay.`}
      confirmLabel="Remove"
      run={() =>
        target && (target === 'app' ? removeApp(product) : removeLinkedPlatform(product, target))
      }
    />
  );
}
