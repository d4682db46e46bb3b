import { useKeptChoice } from '#renderer/data/kept-choice.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';

/** The app that the owner looks at: among dozens nobody wants to find it anew on every page. */
export function useChosenApp(
  apps: readonly Pick<UserApp, 'app_id'>[],
): [string | null, (appId: string) => void] {
  const [chosen, choose] = useKeptChoice<string | null>('cofounder app', null);
  const app = apps.find(({ app_id: id }) => String(id) === chosen) ?? apps[0];
  return [app ? String(app.app_id) : null, choose];
}
