/** The co-founder's API. Whether it answers from here or from the cloud, pages don't notice. */

import type { Route } from '#common/cofounder-api/route.ts';
import { sendCofounder } from '#renderer/data/hosted-api/calls.ts';
import { OrvantaApiError } from '#renderer/data/hosted-api/error.ts';

/** A refusal in the API's own words; screens tell refusals apart by `code`. */
export class CofounderApiError extends Error {
  override readonly name = 'CofounderApiError';
  readonly code: string;
  readonly status: number;
  readonly details: unknown;

  constructor({ message, code = 'UNKNOWN', status, details }: OrvantaApiError) {
    super(message);
    this.code = code;
    this.status = status;
    this.details = details;
  }
}

/** Only a key for a model helps. */
export const needsModelKey = (error: unknown): boolean =>
  error instanceof CofounderApiError && error.code === 'MODEL_KEY_NEEDED';

/** The co-founder is set to run on this machine, and doesn't start or was stopped. */
export const isWorkerDown = (error: unknown): boolean =>
  error instanceof CofounderApiError && error.code === 'LOCAL_COFOUNDER_UNAVAILABLE';

/** Throws whatever went wrong in a form that a page can show. */
export function toCofounderError(error: unknown): never {
  if (error instanceof OrvantaApiError) throw new CofounderApiError(error);
  if (error instanceof Error) throw error;
  throw new Error(
    "Couldn't reach the Co-founder API — the request never completed. Try again in a moment.",
    { cause: error },
  );
}

type Parameters = Readonly<Record<string, string | number | boolean | null | undefined>>;

/** Parameters that are absent, empty or false are left out. */
function withParameters(path: string, parameters: Parameters): string {
  const given = Object.entries(parameters).filter(([, value]) => value || value === 0);
  const query = new URLSearchParams(given.map(([name, value]) => [name, String(value)]));
  return given.length > 0 ? `${path}?${query}` : path;
}

/** Where a route finds the members of the input: in its path, and the others in the query or the body. */
export function requestOf<Input extends object>(
  { method, path }: Route<Input, unknown>,
  input: Input,
): { method: string; path: string; body?: object } {
  const members = new Map<string, unknown>(Object.entries(input));
  const filled = path.replace(/:(\w+)/g, (_, name) => {
    const value = String(members.get(name));
    members.delete(name);
    return encodeURIComponent(value);
  });
  const rest = Object.fromEntries(members);
  return method === 'GET' || method === 'DELETE'
    ? { method, path: withParameters(filled, rest as Parameters) }
    : { method, path: filled, body: rest };
}

export const callCofounder =
  <Input extends object, Reply>(route: Route<Input, Reply>) =>
  async (input: Input): Promise<Reply> => {
    const { method, path, body } = requestOf(route, input);
    return sendCofounder<Reply>(method, path, body).catch(toCofounderError);
  };
