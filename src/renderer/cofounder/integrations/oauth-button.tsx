import { ExternalLink } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { useCofounderIntegrations, useStartOAuth } from './client.ts';

type OAuthButtonProps = {
  provider: string;
  /** Adds an account to those that are connected. */
  another?: boolean;
  variant?: 'default' | 'outline';
  /** Stands before what went wrong. */
  failure?: string;
  children: ReactNode;
};

/** Signs in at the service in the browser. Give it the row's `updated_at` as its key: then it is done. */
export function OAuthButton({
  provider,
  another = false,
  variant,
  failure,
  children,
}: OAuthButtonProps) {
  const { mutate, isPending, isSuccess, error } = useStartOAuth();
  useCofounderIntegrations({ isPairing: isSuccess });
  return (
    <div className="grid justify-items-start gap-2">
      <Failure error={error} what={failure} otherwise="Couldn't start the connection" />
      <Button variant={variant} isBusy={isPending} onClick={() => mutate({ provider, another })}>
        <ExternalLink aria-hidden />
        {children}
      </Button>
      {isSuccess && (
        <p className="text-label text-muted">Go on in your browser. This page notices by itself.</p>
      )}
    </div>
  );
}
