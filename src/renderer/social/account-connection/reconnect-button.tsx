import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { socialPlatformName } from '#common/social-platforms.ts';
import { Button, type ButtonSize } from '#renderer/ui/controls.tsx';
import { Dialog, DialogContent, DialogHeader, DialogTitle } from '#renderer/ui/overlays/dialog.tsx';
import { getErrorMessage } from '#renderer/ui/states.tsx';
import { connectSocialInBrowser } from './connect-flow.ts';
import { KeyForm } from './key-form.tsx';
import { takesOwnKeys } from './own-keys.ts';

type SocialReconnectButtonProps = { platform: string; size?: ButtonSize };

export function SocialReconnectButton({ platform, size = 'sm' }: SocialReconnectButtonProps) {
  const queryClient = useQueryClient();
  const [isTakingKeys, setIsTakingKeys] = useState(false);
  const reconnect = useMutation({
    mutationFn: async () => {
      if (await connectSocialInBrowser(platform, queryClient)) return;
      throw new Error("Reconnect wasn't finished in the browser. Try again.");
    },
  });
  const failure =
    reconnect.error && (getErrorMessage(reconnect.error) ?? "Couldn't start the reconnect.");
  return (
    <>
      <Button
        size={size}
        variant="outline"
        isBusy={reconnect.isPending}
        title={failure ?? undefined}
        onClick={(event) => {
          event.stopPropagation();
          if (takesOwnKeys(platform)) setIsTakingKeys(true);
          else reconnect.mutate();
        }}
      >
        {reconnect.isPending ? 'Finish in your browser…' : 'Reconnect'}
      </Button>
      {takesOwnKeys(platform) && (
        <Dialog open={isTakingKeys} onOpenChange={setIsTakingKeys}>
          <DialogContent className="max-w-xl" aria-describedby={undefined}>
            <DialogHeader>
              <DialogTitle>Reconnect {socialPlatformName(platform)}</DialogTitle>
            </DialogHeader>
            <KeyForm platform={platform} onConnected={() => setIsTakingKeys(false)} />
          </DialogContent>
        </Dialog>
      )}
    </>
  );
}
