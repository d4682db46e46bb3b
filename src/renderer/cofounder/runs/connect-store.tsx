/** The one button that leads to an app's figures wherever none can come. */

import { providerLabel } from '#common/providers.ts';
import { accountOfStore, parseStorePlatform } from '#common/store-platform.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { Button, type ButtonVariant } from '#renderer/ui/controls.tsx';
import type { CofounderNavigation } from '../navigation.tsx';

/** The window's bar, where it may stand, knows no area to ask for the way. */
type ConnectStoreProps = Pick<CofounderNavigation, 'openLink'> & {
  app: Pick<UserApp, 'platform'>;
  variant?: ButtonVariant;
};

export function ConnectStore({ app, openLink, variant = 'default' }: ConnectStoreProps) {
  const provider = accountOfStore(parseStorePlatform(app.platform));
  if (!openLink) return null;
  return (
    <Button variant={variant} size="sm" onClick={() => openLink({ kind: 'connections', provider })}>
      Connect {providerLabel(provider)}
    </Button>
  );
}
