/** Where the hosted service is: settings of the environment, read once when the application starts. */

import type { HostedService } from '#bridge/hosted-service.ts';

const DEFAULT_AUTH_PORT = 47_613;

const VARIABLES = {
  databaseUrl: 'SUPABASE_URL',
  databaseKey: 'SUPABASE_PUBLISHABLE_KEY',
  webApi: 'ORVANTA_WEB_API_URL',
  coreApi: 'ORVANTA_CORE_API_URL',
} as const;

/** Null when nothing is configured: then the application brings its own service along. */
export function configuredHostedService(environment: NodeJS.ProcessEnv): HostedService | null {
  const value = (name: string) => environment[name]?.trim().replace(/\/+$/, '') ?? '';
  const missing = Object.values(VARIABLES).filter((name) => !value(name));
  if (missing.length === Object.keys(VARIABLES).length) return null;
  if (missing.length > 0) {
    throw new Error(
      `The hosted service is configured only in part: set ${missing.join(', ')} too.`,
    );
  }
  const databaseUrl = value(VARIABLES.databaseUrl);
  return {
    databaseUrl,
    databaseKey: value(VARIABLES.databaseKey),
    webApi: value(VARIABLES.webApi),
    // Paths are appended to it as they stand in the API's own documentation, after the version.
    coreApi: `${value(VARIABLES.coreApi).replace(/\/v1$/, '')}/v1`,
    signIn: value('ORVANTA_SIGN_IN_URL') || `${databaseUrl}/auth/v1`,
    callbackUrl: signInCallbackUrl(environment),
    isLocal: false,
  };
}

/** The sign-in service sends the browser back here, so the address must be known to it. */
export function signInCallbackUrl(environment: NodeJS.ProcessEnv): string {
  const port = Number(environment.ORVANTA_AUTH_PORT) || DEFAULT_AUTH_PORT;
  return `http://127.0.0.1:${port}/auth/callback`;
}
