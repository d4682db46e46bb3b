/** How the next version of the application is coming along. */

import { create } from 'zustand';
import type { UpdateStatus as PushedStatus } from '#bridge/application.ts';
import { formatPercent } from '#renderer/ui/formatters.ts';
import { desktop } from './bridge.ts';

export type UpdateStatus = { state: 'idle' } | PushedStatus;

const useUpdateStore = create<{ status: UpdateStatus }>()(() => ({ status: { state: 'idle' } }));

let isBound = false;

export function bindUpdateStatus(): void {
  if (isBound) return;
  isBound = true;
  desktop().onUpdateStatus((status) => useUpdateStore.setState({ status }));
}

export const useUpdateStatus = (): UpdateStatus => useUpdateStore((state) => state.status);

export const isUpdatePending = ({ state }: UpdateStatus): boolean =>
  state === 'available' || state === 'downloading' || state === 'downloaded';

export const isUpdateReady = ({ state }: UpdateStatus): boolean => state === 'downloaded';

/** What the top bar says of an update, or null while there is none. */
export function describeUpdate(status: UpdateStatus): { label: string; title: string } | null {
  switch (status.state) {
    case 'available':
      return { label: 'Update', title: 'Preparing update…' };
    case 'downloading': {
      const percent = Math.round(status.percent);
      return {
        label: `Update ${formatPercent(percent / 100, 0)}`,
        title: `Downloading update… ${formatPercent(percent / 100, 0)}`,
      };
    }
    case 'downloaded': {
      const version = status.version ? ` v${status.version}` : '';
      return { label: 'Update', title: `Restart to install${version}` };
    }
    default:
      return null;
  }
}

/** What who asked for a newer version reads, or null while there is nothing to say. */
export function formatUpdateFeedback(status: UpdateStatus): string | null {
  switch (status.state) {
    case 'checking':
      return 'Checking for updates…';
    case 'available':
      return `Update v${status.version} found — downloading…`;
    case 'not-available':
      return "You're on the latest version.";
    case 'downloading':
      return `Downloading update… ${formatPercent(status.percent / 100, 0)}`;
    case 'downloaded':
      return `Update v${status.version} is ready. Restart to install.`;
    case 'unsupported':
      return `This is version ${status.version}. It doesn't update itself: newer ones are installed by hand.`;
    case 'error':
      return status.message;
    default:
      return null;
  }
}
