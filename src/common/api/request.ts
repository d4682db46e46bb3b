/** From a route to a request and back. */

import type { ApiBase, MembersOf, Route, SomeRoute } from './route.ts';

export type ApiRequest = { apiBase: ApiBase; method: string; path: string; body?: object };

/** Where a route finds the members of the input: in its path, in the query or in the body. */
export function requestOf<Input extends object>(
  { apiBase, method, path }: Route<Input, unknown>,
  input: NoInfer<Input>,
): ApiRequest {
  const members = new Map<string, unknown>(Object.entries(input));
  const take = (name: string) => {
    const value = members.get(name);
    members.delete(name);
    return value;
  };
  const [place = '', names] = path.split('?');
  const filled = place.replace(/:(\w+)/g, (_, name) => encodeURIComponent(String(take(name))));
  if (method === 'GET') return { apiBase, method, path: withQuery(filled, [...members]) };
  const query = (names?.split('&') ?? []).map((name): [string, unknown] => [name, take(name)]);
  const body = Object.fromEntries(members);
  return { apiBase, method, path: withQuery(filled, query), body };
}

/** Members that are absent, empty or false are left out; a list is named once for each of its entries. */
function withQuery(path: string, members: readonly [string, unknown][]): string {
  const given = members.flatMap(([name, value]) =>
    [value].flat().flatMap((one) => (one || one === 0 ? [[name, String(one)]] : [])),
  );
  return given.length > 0 ? `${path}?${new URLSearchParams(given)}` : path;
}

/** What the address of a read gives the route; null where it is another route's. */
export function inputOf<Input extends object>(
  route: Route<Input, unknown>,
  address: string,
): Partial<Record<MembersOf<Input>, string>> | null {
  const [place = '', query] = address.split('?');
  const parts = place.split('/');
  const names = route.path.split('/');
  const isFitting = (name: string, index: number) =>
    name.startsWith(':') ? Boolean(parts[index]) : name === parts[index];
  if (names.length !== parts.length || !names.every(isFitting)) return null;
  const named = names.flatMap((name, index) =>
    name.startsWith(':') ? [[name.slice(1), decodeURIComponent(parts[index] ?? '')]] : [],
  );
  return Object.fromEntries([...new URLSearchParams(query), ...named]);
}

/** Whether a request asks for one of the routes; its path may lack the first slash. */
export const isFor = (
  request: Omit<ApiRequest, 'body'>,
  routes: Readonly<Record<string, SomeRoute>>,
): boolean =>
  Object.values(routes).some(
    ({ apiBase, method, path }) =>
      request.apiBase === apiBase &&
      request.method === method &&
      new RegExp(
        `^/?${path.slice(1).replace(/\?.*/, '').replace(/:\w+/g, '[^/?]+')}(?:\\?|$)`,
      ).test(request.path),
  );
