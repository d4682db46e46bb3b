/** What keeps the SEO screens from working, and the way to mend it. */

import type { ReactNode } from 'react';
import { fieldsOf } from '#common/loose-values.ts';
import { NO_PROVIDER_KEY } from '#common/seo.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { FeedbackBanner } from '#renderer/ui/states.tsx';
import { useSeoProviderStatus } from '../data/provider.ts';
import { useSeoProjectContext } from './context.tsx';

/** The hosted service says it in words. */
export function isMissingProviderKey(error: unknown): boolean {
  const { code, message } = fieldsOf(error);
  return code === NO_PROVIDER_KEY || /no dataforseo (key|credentials)/i.test(String(message));
}

function KeyWanted({ className, children }: { className?: string; children: ReactNode }) {
  const { navigate } = useSeoProjectContext();
  return (
    <FeedbackBanner tone="warning" className={className}>
      <div className="flex items-center justify-between gap-4">
        <span>{children}</span>
        <Button variant="outline" size="xs" onClick={() => navigate('settings')}>
          Add key
        </Button>
      </div>
    </FeedbackBanner>
  );
}

export function ProviderKeyNotice({ className }: { className?: string }) {
  const { data } = useSeoProviderStatus();
  if (!data || data.configured) return null;
  return (
    <KeyWanted className={className}>
      Connect a DataForSEO key to start collecting data. Rankings, search volumes and competitor
      keywords all come from there, so this project stays empty until you add one.
    </KeyWanted>
  );
}

/** Why the last action failed; nothing when it didn't. */
export function SeoActionError({ error, className }: { error: unknown; className?: string }) {
  if (!error) return null;
  if (isMissingProviderKey(error)) {
    return <KeyWanted className={className}>This needs a DataForSEO key.</KeyWanted>;
  }
  return (
    <Failure error={error} otherwise="That didn't go through. Try again." className={className} />
  );
}
