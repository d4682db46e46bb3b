/** Which RevenueCat project belongs to an app: the two know each other only by name. */

type Project = { projectId: string; projectName: string };
type App = { appName?: string | null | undefined; bundleId?: string | null | undefined };

/** Where a subtitle begins in a name such as "Tidewatch: Tides & Surf". */
const SUBTITLE = /:| [-–—] /;

/** Shorter names say too little. */
const MIN_LENGTH = 3;

/** Null when no project bears the app's name, or more than one does. */
export function matchRevenueCatProject(
  projects: readonly Project[],
  { appName, bundleId }: App,
): string | null {
  const names = [appName, appName?.split(SUBTITLE)[0], bundleId?.split('.').at(-1)]
    .map(normalizeName)
    .filter((name) => name.length >= MIN_LENGTH);
  const [match, ...others] = projects.filter((project) =>
    names.includes(normalizeName(project.projectName)),
  );
  return match && others.length === 0 ? match.projectId : null;
}

const normalizeName = (name: string | null | undefined): string =>
  (name ?? '').toLowerCase().replace(/[^\p{L}\p{N}]+/gu, '');
