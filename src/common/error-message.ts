/** Whatever was thrown, as a sentence. */
export function errorMessage(error: unknown): string {
  if (error instanceof Error) return error.message || error.name;
  const message = typeof error === 'object' && error && 'message' in error ? error.message : error;
  return typeof message === 'object' ? 'Unknown error' : String(message);
}

/** As Postgres, SQLite and the system say it. */
const FULL_DISK = /No space left on device|disk is full|ENOSPC/i;

export const DISK_FULL = 'The disk is full: make room on it, then try again.';

export const tellsOfFullDisk = (error: unknown): boolean => FULL_DISK.test(errorMessage(error));
