import { useMutation, useQueryClient } from '@tanstack/react-query';
import { isOwnKeyPlatform } from '#common/social-credentials.ts';
import { hostedService } from '#renderer/data/bridge.ts';
import { Button, type ButtonSize, type ButtonVariant } from '#renderer/ui/controls.tsx';
import { getErrorMessage, Spinner } from '#renderer/ui/states.tsx';
import { useSocialMediaNav } from '../navigation/context.tsx';
import { platformHref } from '../navigation/paths.ts';
import { connectSocialInBrowser } from './connect-flow.ts';

type SocialReconnectButtonProps = {
  platform: string;
  label?: string;
  size?: ButtonSize;
  variant?: ButtonVariant;
  className?: string;
};

export function SocialReconnectButton({
  platform,
  label = 'Reconnect',
  size = 'sm',
  variant = 'outline',
  className,
}: SocialReconnectButtonProps) {
  const { navigateHref } = useSocialMediaNav();
  const queryClient = useQueryClient();
  const reconnect = useMutation({
    mutationFn: async () => {
      if (await connectSocialInBrowser(platform, queryClient)) return;
      throw new Error("Reconnect wasn't finished in the browser. Try again.");
    },
  });
  return (
    <Button
      type="button"
      size={size}
      variant={variant}
      className={className}
      disabled={reconnect.isPending}
      title={
        reconnect.error
          ? (getErrorMessage(reconnect.error) ?? "Couldn't start the reconnect.")
          : undefined
      }
      onClick={(event) => {
        event.stopPropagation();
        if (takesOwnKeys(platform)) navigateHref(`${platformHref(platform)}?keys=new`);
        else reconnect.mutate();
      }}
    >
      {reconnect.isPending ? (
        <>
          <Spinner />
          Finish in your browser…
        </>
      ) : (
        label
      )}
    </Button>
  );
}

/** Consent pages need the hosted service; without it the owner pastes keys. */
export const takesOwnKeys = (platform: string): boolean =>
  hostedService().isLocal && isOwnKeyPlatform(platform);
