import { dedupeUserAppsByProduct } from '#common/products.ts';
import type { PublicPersona } from '#common/ugc.ts';
import { UserAppSelect } from '#renderer/app-stores/user-app-select.tsx';
import { useSession } from '#renderer/data/session.ts';
import { useUserApps } from '#renderer/data/user-apps.ts';

const LABEL = 'Posts about';
const ALL_APPS = 'all';

type PersonaAppProps = Pick<PublicPersona, 'appId'> & { onChoose: (appId: string | null) => void };

/** Whose briefings write the creator's next episode. An owner of one app has nothing to choose. */
export function PersonaApp({ appId, onChoose }: PersonaAppProps) {
  const { userId } = useSession();
  const { data: apps = [] } = useUserApps(userId);
  if (appId === null && dedupeUserAppsByProduct(apps).length < 2) return null;
  const chosen = apps.find(({ app_id }) => String(app_id) === appId);
  const choose = (rowId: string) => {
    const app = apps.find(({ id }) => id === rowId);
    onChoose(app ? String(app.app_id) : null);
  };
  return (
    <>
      <span className="text-label text-muted">{LABEL}</span>
      <UserAppSelect
        aria-label={LABEL}
        apps={apps}
        value={appId === null ? ALL_APPS : (chosen?.id ?? '')}
        onValueChange={choose}
        includeNone
        noneValue={ALL_APPS}
        noneLabel="All your apps"
      />
    </>
  );
}
