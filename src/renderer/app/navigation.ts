/** Where in the window the user is, and how a navigation changes it. */

import { getLocalDataset } from '#common/datasets.ts';
import type { AreaLink } from '#renderer/cofounder/navigation.tsx';
import {
  type AreaPlaces,
  type DashboardView,
  FIRST_PLACES,
  type NavigateOptions,
} from './shell.ts';

export type Place = {
  view: DashboardView;
  /** Of the view `local-data`. */
  localDataset: string;
  /** The row id of the app that the view `app` shows. */
  appId: string | null;
  appTab: string | null;
  places: AreaPlaces;
  /** The settings, while they are open, and the section that somebody asked for, with a record of it. */
  settings: { section: string | null; item: string | null } | null;
  isAddAppOpen: boolean;
};

export const FIRST_PLACE: Place = {
  view: 'overview',
  localDataset: getLocalDataset('').id,
  appId: null,
  appTab: null,
  places: FIRST_PLACES,
  settings: null,
  isAddAppOpen: false,
};

export function navigated(
  place: Place,
  view: DashboardView,
  { localDataset, cofounderSection, appId, appTab }: NavigateOptions = {},
): Place {
  const cofounder =
    view === 'cofounder' ? { section: cofounderSection ?? 'overview' } : place.places.cofounder;
  return {
    ...place,
    localDataset: localDataset ?? place.localDataset,
    places: {
      ...place.places,
      cofounder,
      // Its list, whatever was open in it.
      ...(view === 'intelligence' && { intelligence: {} }),
      // The tab that was open stays.
      ...(view === 'social-media' &&
        place.places['social-media'].section !== 'hub' && {
          'social-media': FIRST_PLACES['social-media'],
        }),
    },
    settings: null,
    ...(appId ? { view: 'app', appId, appTab: appTab ?? null } : { view }),
  };
}

type ListedApp = { id: string; app_id: number; store_app_id: string };

/** Null for an app that isn't in the user's list any more. */
export function followLink(place: Place, link: AreaLink, apps: readonly ListedApp[]): Place | null {
  if (link.kind === 'reviews') return navigated(place, 'reviews');
  if (link.kind === 'connections') {
    return { ...place, settings: { section: 'connections', item: link.provider ?? null } };
  }
  const app = apps.find(
    ({ app_id, store_app_id }) => String(app_id) === link.appId || store_app_id === link.appId,
  );
  return app ? navigated(place, 'app', { appId: app.id, appTab: link.tab }) : null;
}
