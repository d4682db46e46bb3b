import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { onThisMachine } from '#common/api/route.ts';
import { seoProviderRoutes, seoRoutes } from '#common/api/seo.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { reload, useApiQuery } from '#renderer/data/api/hooks.ts';
import { hostedService } from '#renderer/data/bridge.ts';
import { THIS_MACHINE } from '#renderer/data/machine.ts';
import { useUnsaved } from '#renderer/data/unsaved.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { TextField } from '#renderer/ui/field.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { LoadFailure } from '#renderer/ui/query-view.tsx';
import { FeedbackBanner } from '#renderer/ui/states.tsx';
import { OpenPage } from './connections/service-page.tsx';

const routes = {
  getProvider: onThisMachine(seoProviderRoutes.getProvider),
  setProvider: onThisMachine(seoProviderRoutes.setProvider),
  removeProvider: onThisMachine(seoProviderRoutes.removeProvider),
};

/** Login and password of the interface aren't those of the website. */
const DATAFORSEO = { name: 'DataForSEO', address: 'https://app.dataforseo.com/api-dashboard' };

type Change = 'save' | 'remove';

/** The login with which the SEO engine on this machine asks DataForSEO. */
export function DataForSeoKeySection({ onSaved }: { onSaved: () => Promise<void> }) {
  const queryClient = useQueryClient();
  const [login, setLogin] = useUnsaved('dataforseo login', '');
  const [password, setPassword] = useState('');
  const provider = useApiQuery(
    routes.getProvider,
    {},
    // The SEO screens change it too.
    { staleTime: 0, select: (reply) => reply.provider },
  );
  const { data: status, refetch } = provider;
  const typed = { login: login.trim(), password: password.trim() };
  const isComplete = typed.login !== '' && typed.password !== '';
  const change = useMutation({
    mutationFn: (kind: Change): Promise<unknown> =>
      kind === 'save' ? callApi(routes.setProvider, typed) : callApi(routes.removeProvider, {}),
    onSuccess: async () => {
      setLogin('');
      setPassword('');
      await Promise.all([refetch(), onSaved()]);
      // What the SEO screens have read with the login before, or without any, is out of date.
      void reload(queryClient, seoRoutes);
    },
  });
  const running = change.isPending ? change.variables : null;
  return (
    <form
      noValidate
      className="grid gap-4"
      onSubmit={(event) => {
        event.preventDefault();
        if (isComplete && !running) change.mutate('save');
      }}
    >
      <p className="text-muted">
        {hostedService().isLocal
          ? 'Ranks, keywords and competitors come from DataForSEO.'
          : 'Used when SEO routing is set to local.'}{' '}
        Login and password stay in the keychain of {THIS_MACHINE}; every scan bills your DataForSEO
        account.
        {!hostedService().isLocal && ' For cloud SEO, save a key under SEO → Settings instead.'}{' '}
        <OpenPage page={DATAFORSEO} />
      </p>
      <LoadFailure query={provider} what="the login" />
      {status?.configured && (
        <p>
          Connected as <span className="font-mono">{status.login}</span>
        </p>
      )}
      <Failure error={status?.verifyError} />
      <div className="grid items-start gap-4 sm:grid-cols-2">
        <TextField
          label="API login (email)"
          value={login}
          onChange={setLogin}
          placeholder="you@example.com"
          autoComplete="off"
          spellCheck={false}
        />
        <TextField
          label="API password"
          type="password"
          value={password}
          onChange={setPassword}
          placeholder="••••••••"
          autoComplete="off"
        />
      </div>
      <div className="flex gap-2">
        <Button
          type="submit"
          disabled={!isComplete || running !== null}
          isBusy={running === 'save'}
        >
          Save
        </Button>
        {status?.configured && (
          <ConfirmDialog
            title="Remove the login of DataForSEO?"
            description="Ranks, keywords and scans of AI answers stop until you save one again."
            confirmLabel="Remove"
            run={() => change.mutateAsync('remove')}
            trigger={
              <Button variant="ghost" disabled={running !== null}>
                Remove
              </Button>
            }
          />
        )}
      </div>
      <Failure error={change.error} otherwise="Save failed" />
      {change.isSuccess && (
        <FeedbackBanner tone="success">
          {change.variables === 'save'
            ? 'Saved to Keychain on this device'
            : 'Removed from Keychain'}
        </FeedbackBanner>
      )}
    </form>
  );
}
