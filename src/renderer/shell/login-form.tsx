import { type ComponentType, useState } from 'react';
import { LegalAgreementText, useLegalDialog } from '#renderer/settings/legal-dialog.tsx';
import { Button } from '#renderer/ui/controls.tsx';
import { FeedbackBanner, Spinner } from '#renderer/ui/states.tsx';
import { Apple, GitHub, Google } from './brand-marks.tsx';
import { desktopMethod, hostedService } from './bridge.ts';
import { supabase } from './session.ts';
import { type SignInProvider, signIn } from './sign-in.ts';

type Choice = {
  provider: SignInProvider;
  label: string;
  icon: ComponentType<{ className?: string }>;
};

const CHOICES: readonly Choice[] = [
  { provider: 'google', label: 'Continue with Google', icon: Google },
  { provider: 'github', label: 'Continue with GitHub', icon: GitHub },
  { provider: 'apple', label: 'Continue with Apple', icon: Apple },
];

/** The buttons come in one after the other. */
const DELAY_STEP_MS = 80;

export function LoginForm() {
  const [pendingProvider, setPendingProvider] = useState<SignInProvider | null>(null);
  const [error, setError] = useState<string | null>(null);
  const { openTerms, openPrivacy, dialog } = useLegalDialog();

  async function start(provider: SignInProvider) {
    setError(null);
    setPendingProvider(provider);
    const result = await signIn(provider, {
      auth: supabase.auth,
      callbackUrl: hostedService().callbackUrl,
      login: desktopMethod('loginWithOAuth'),
    });
    if (result.outcome === 'failed') setError(result.message);
    // After a sign-in the window takes this form's place.
    if (result.outcome !== 'signed-in') setPendingProvider(null);
  }

  return (
    <div className="grid w-full max-w-80 gap-2">
      {error && <FeedbackBanner className="mb-2">{error}</FeedbackBanner>}
      {CHOICES.map((choice, index) => (
        <OAuthButton
          key={choice.provider}
          {...choice}
          pendingProvider={pendingProvider}
          onClick={start}
          delay={index * DELAY_STEP_MS}
        />
      ))}
      <p className="mt-2 text-label text-balance text-muted">
        Sign-in opens your default browser. Return here once it completes.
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
  pendingProvider,
  onClick,
  delay,
}: OAuthButtonProps) {
  const isPending = pendingProvider === provider;
  return (
    <Button
      type="button"
      variant="outline"
      size="lg"
      disabled={pendingProvider !== null}
      aria-busy={isPending}
      onClick={() => onClick(provider)}
      style={{ animationDelay: `${delay}ms` }}
      className="w-full animate-[ui-open_300ms_ease-out_backwards] gap-2.5 [--ui-from-y:8px] motion-reduce:animate-none"
    >
      {isPending ? <Spinner /> : <Mark className="size-4" />}
      {isPending ? <span className="opacity-50">Waiting for browser…</span> : label}
    </Button>
  );
}
