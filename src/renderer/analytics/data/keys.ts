/**
 * The one name by which a screen calls an app: the store's id where the hosted service measures it, and
 * the server's own id, marked as such, where the owner's server does.
 */

/** No store's id has a colon. */
const SELF_HOST = 'self-host:';

export const selfHostKey = (serverAppId: string): string => SELF_HOST + serverAppId;

export const isSelfHostKey = (key: string): boolean => key.startsWith(SELF_HOST);

export const serverAppId = (key: string): string => key.slice(SELF_HOST.length);

const ALL = ['app-analytics'] as const;

/** One family: another source makes everything load again. */
export const appAnalyticsKeys = {
  all: ALL,
  source: () => [...ALL, 'source'],
  cloudApps: () => [...ALL, 'cloud-apps'],
  serverApps: () => [...ALL, 'server-apps'],
  superwall: () => [...ALL, 'superwall'],
  app: (key: string) => [...ALL, 'app', key],
  view: (key: string, name: string, query = '') => [...ALL, 'app', key, name, query],
};

export const signalsKey = (key: string) => [...appAnalyticsKeys.app(key), 'signals'];
