/**
 * The contract between pages and the APIs that answer them: one record a route, in a file an area. Its
 * handler, the pages' hooks and made-up services take path and types from there.
 */

/** `web` is the website's own API, and `api` answers all else; `machine` is this one, whatever was chosen. */
export type ApiBase = 'web' | 'api' | 'machine';

export type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';

export type Route<Input extends object, Reply> = {
  readonly apiBase: ApiBase;
  readonly method: Method;
  /**
   * `:name` stands for the input's member of that name. A GET has the other members in its query; of
   * other requests only those named after a question mark (`?country&language`), the rest in the body.
   */
  readonly path: string;
  /** Never there: it keeps the types of what is sent and answered. */
  readonly types?: { input: Input; reply: Reply };
};

/** Some rows of a list. Its `meta` stands beside the rows in the reply. */
export type Page<Row> = { data: Row[]; meta: { page: number; limit: number; total: number } };

export type SomeRoute = Route<object, unknown>;

export type InputOf<Each extends SomeRoute> =
  Each extends Route<infer Input, unknown> ? Input : never;

export type ReplyOf<Each extends SomeRoute> =
  Each extends Route<object, infer Reply> ? Reply : never;

/** Sends a request and answers what came back, whatever way it goes. */
export type AskApi = <Input extends object, Reply>(
  route: Route<Input, Reply>,
  input: NoInfer<Input>,
) => Promise<Reply>;

export type MembersOf<Input> = Input extends unknown ? keyof Input & string : never;

type NamesInQuery<Query extends string> = Query extends `${infer Name}&${infer Rest}`
  ? Name | NamesInQuery<Rest>
  : Query;

type NamesIn<Path extends string> = Path extends `${infer Place}?${infer Query}`
  ? NamesIn<Place> | NamesInQuery<Query>
  : Path extends `${string}:${infer Name}/${infer Rest}`
    ? Name | NamesIn<`/${Rest}`>
    : Path extends `${string}:${infer Name}`
      ? Name
      : never;

type Fitting<Path extends string, Input> = [NamesIn<Path>] extends [MembersOf<Input>]
  ? Path
  : `the input has no member ${Exclude<NamesIn<Path>, MembersOf<Input>>}`;

/** Called twice, since TypeScript infers either all types of a call or none: the path's is inferred. */
const routeOf =
  (apiBase: ApiBase) =>
  <Input extends object, Reply>() =>
  <const Path extends string>(method: Method, path: Fitting<Path, Input>): Route<Input, Reply> => ({
    apiBase,
    method,
    path,
  });

export const coreRoute = routeOf('api');
export const webRoute = routeOf('web');

/** The same, asked of this machine where its owner has chosen the hosted service. */
export const onThisMachine = <Input extends object, Reply>(
  route: Route<Input, Reply>,
): Route<Input, Reply> => ({ ...route, apiBase: 'machine' });
