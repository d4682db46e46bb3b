/** What a request can be refused with. */

export class LocalSeoError extends Error {
  readonly code: string;
  readonly status: number;

  constructor(code: string, message: string, status: number) {
    super(message);
    this.name = 'LocalSeoError';
    this.code = code;
    this.status = status;
  }
}

export const notFound = (message = 'That does not exist here.') =>
  new LocalSeoError('NOT_FOUND', message, 404);

export const badRequest = (message: string) => new LocalSeoError('BAD_REQUEST', message, 400);

/** For what only the hosted service can do. */
export const unsupported = (feature: string) =>
  new LocalSeoError('UNSUPPORTED', `${feature} needs the hosted Orvanta service.`, 501);
