import { Globe } from 'lucide-react';
import { type ComponentType, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { desktop, hostedService } from '#renderer/data/bridge.ts';
import { THIS_MACHINE } from '#renderer/data/machine.ts';
import { lastAccount, supabase } from '#renderer/data/session.ts';
import { LegalAgreementText, useLegalDialog } from '#renderer/settings/legal-dialog.tsx';
import { Apple, GitHub, Google } from '#renderer/ui/brand-marks.tsx';
import { Button, type ButtonVariant } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { type SignInProvider, signIn } from './sign-in.ts';

type Choice = {
  provider: SignInProvider;
  label: string;
  icon: ComponentType<{ className?: string }>;
  variant?: ButtonVariant;
};

const CHOICES: readonly Choice[] = [
  { provider: 'google', label: 'Continue with Google', icon: Google },
  { provider: 'github', label: 'Continue with GitHub', icon: GitHub },
  { provider: 'apple', label: 'Continue with Apple', icon: Apple },
];

/** The service on this machine asks who the user is, whichever provider it is sent. */
const LOCAL_CHOICE: Choice = {
  provider: 'google',
  label: 'Continue in your browser',
  icon: Globe,
  variant: 'default',
};

/** The buttons come in one after the other. */
const DELAY_STEP_MS = 80;

export function LoginForm() {
  const [pendingProvider, setPendingProvider] = useState<SignInProvider | null>(null);
  const [error, setError] = useState<string | null>(null);
  const { openTerms, openPrivacy, dialog } = useLegalDialog();
  const { isLocal } = hostedService();
  const lastAttempt = useRef(0);
  const form = useRef<HTMLDivElement>(null);

  async function start(provider: SignInProvider) {
    lastAttempt.current += 1;
    const attempt = lastAttempt.current;
    setError(null);
    setPendingProvider(provider);
    const result = await signIn(provider, {
      auth: supabase.auth,
      callbackUrl: hostedService().callbackUrl,
      lastAccount: isLocal ? await lastAccount() : null,
      login: desktop().loginWithOAuth,
    });
    if (attempt !== lastAttempt.current) return;
    if (result.outcome === 'failed') setError(result.message);
    // After a sign-in the window takes this form's place.
    if (result.outcome !== 'signed-in') setPendingProvider(null);
  }

  /** Nobody tells the application that the browser's page was closed. */
  function stopWaiting() {
    lastAttempt.current += 1;
    flushSync(() => setPendingProvider(null));
    form.current?.querySelector('button')?.focus();
  }

  return (
    <div ref={form} className="grid gap-2">
      <Failure error={error} className="mb-2" />
      {(isLocal ? [LOCAL_CHOICE] : CHOICES).map((choice, index) => (
        <OAuthButton
          key={choice.provider}
          {...choice}
          pendingProvider={pendingProvider}
          onClick={start}
          delay={index * DELAY_STEP_MS}
        />
      ))}
      <p className="mt-2 text-label text-balance text-muted">
        {isLocal
          ? `It asks for your name and email address. Your account stays on ${THIS_MACHINE}.`
          : 'Sign-in opens your default browser. Return here once it completes.'}
        {pendingProvider && (
          <>
            {' '}
            <button type="button" onClick={stopWaiting} className="text-info hover:underline">
              Start over
            </button>
          </>
        )}
      </p>
      <LegalAgreementText
        onOpenTerms={openTerms}
        onOpenPrivacy={openPrivacy}
        className="text-balance"
      />
      {dialog}
    </div>
  );
}

type OAuthButtonProps = Choice & {
  pendingProvider: SignInProvider | null;
  onClick: (provider: SignInProvider) => void;
  /** In milliseconds. */
  delay: number;
};

export function OAuthButton({
  provider,
  label,
  icon: Mark,
  variant = 'outline',
  pendingProvider,
  onClick,
  delay,
}: OAuthButtonProps) {
  const isPending = pendingProvider === provider;
  return (
    <Button
      variant={variant}
      size="lg"
      disabled={pendingProvider !== null}
      isBusy={isPending}
      aria-busy={isPending}
      onClick={() => onClick(provider)}
      style={{ animationDelay: `${delay}ms` }}
      // The one that waits stays legible.
      className="w-full aria-busy:opacity-100 animate-[ui-open_300ms_ease-out_backwards] gap-2.5 [--ui-from-y:8px] motion-reduce:animate-none"
    >
      <Mark className="size-4" />
      {isPending ? 'Waiting for browser…' : label}
    </Button>
  );
}
