/** What the main process and the local service tell each other. */

export type ToLocalService = {
  type: 'start';
  /** Holds the service's settings and its database. */
  folder: string;
  /** The application's own pages: no other page is answered. */
  origins: string[];
  /** The only place to which a sign-in leads back. */
  callbackUrl: string;
};

export type FromLocalService =
  { type: 'ready' } | { type: 'listening'; address: string } | { type: 'failed'; message: string };
