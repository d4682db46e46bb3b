/** Where Superwall sends its purchases, so that they find their installs. */

import { type FormEvent, useState } from 'react';
import type { SuperwallWebhook } from '#common/analytics.ts';
import { superwallRoutes } from '#common/api/analytics.ts';
import { useApiQuery } from '#renderer/data/api/hooks.ts';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { CopyButton } from '#renderer/ui/copy-button.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatNumber, formatRelativeTime } from '#renderer/ui/formatters.ts';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Badge, Skeleton } from '#renderer/ui/states.tsx';
import { useUpdateSuperwallWebhook } from '../data/changes.ts';

import { Section } from '../view-kit.tsx';

export const SuperwallPanel = ({ baseUrl }: { baseUrl: string | null }) =>
  baseUrl ? <SelfHostSuperwallPanel baseUrl={baseUrl} /> : <CloudSuperwallPanel />;

const LAYOUT = {
  className: 'h-auto!',
  bodyClassName: 'grid grid-cols-1 gap-3 px-4 pb-4 text-label',
};

const IDENTIFY = <code className="font-mono">Orvanta.identify</code>;

const WebhookAddress = ({ url }: { url: string }) => (
  <p className="flex min-w-0 items-center gap-1 font-mono">
    <span className="truncate" title={url}>
      {url}
    </span>
    <CopyButton text={url} label="webhook URL" />
  </p>
);

function SelfHostSuperwallPanel({ baseUrl }: { baseUrl: string }) {
  return (
    <Section
      title="Superwall"
      description="Using Superwall instead of RevenueCat? Send its webhooks to your server."
      {...LAYOUT}
    >
      <WebhookAddress url={`${new URL(baseUrl).origin}/v1/webhooks/superwall`} />
      <p className="text-muted">
        Add it in Superwall → Integrations → Webhooks and set your server's
        SUPERWALL_WEBHOOK_SECRET. In the app, call {IDENTIFY} with the same user id you give
        Superwall.
      </p>
    </Section>
  );
}

function webhookState(webhook: SuperwallWebhook | null | undefined) {
  if (!webhook?.configured) return null;
  if (webhook.lastError) return { variant: 'warning', text: 'Error' } as const;
  if (webhook.lastEventAt) return { variant: 'success', text: 'Receiving' } as const;
  return { variant: 'muted', text: 'Waiting' } as const;
}

function CloudSuperwallPanel() {
  const query = useApiQuery(superwallRoutes.getWebhook, {}, { retries: 2 });
  const update = useUpdateSuperwallWebhook();
  const state = webhookState(query.data);
  return (
    <Section
      title="Superwall"
      description="Using Superwall instead of RevenueCat? Send its webhooks here and purchases are matched to installs by app user id."
      actions={
        state && (
          <Badge size="sm" variant={state.variant}>
            {state.text}
          </Badge>
        )
      }
      {...LAYOUT}
    >
      <QueryView query={query} dense loading={<Skeleton className="h-24 w-full" />}>
        {(known) =>
          known?.configured && known.url ? (
            <Webhook webhook={known} url={known.url} update={update} />
          ) : (
            <Button
              variant="outline"
              size="sm"
              className="justify-self-start"
              disabled={update.isPending}
              onClick={() => update.mutate({})}
            >
              {update.isPending ? 'Creating…' : 'Get webhook URL'}
            </Button>
          )
        }
      </QueryView>
      <Failure error={update.error} />
    </Section>
  );
}

type WebhookProps = {
  webhook: SuperwallWebhook;
  url: string;
  update: ReturnType<typeof useUpdateSuperwallWebhook>;
};

function Webhook({ webhook, url, update }: WebhookProps) {
  const [secret, setSecret] = useState('');
  const save = (event: FormEvent) => {
    event.preventDefault();
    const signingSecret = secret.trim();
    if (signingSecret) update.mutate({ signingSecret }, { onSuccess: () => setSecret('') });
  };
  const { signed, lastEventAt, lastEventType, eventsForwarded, lastError } = webhook;
  const type = lastEventType ? ` (${lastEventType})` : '';
  return (
    <>
      <div>
        <p>1. Add this URL in Superwall → Integrations → Webhooks</p>
        <WebhookAddress url={url} />
      </div>
      <div className="grid gap-1.5">
        <p>2. Paste the endpoint's signing secret</p>
        <p className="text-muted">
          {signed
            ? 'Saved. Unsigned requests are rejected. Paste a new one to replace it.'
            : 'Until it is saved, the URL alone is accepted.'}
        </p>
        <form onSubmit={save} className="flex gap-2">
          <Input
            aria-label="Superwall signing secret"
            autoComplete="off"
            placeholder="whsec_…"
            className="font-mono"
            value={secret}
            onChange={(event) => setSecret(event.target.value)}
          />
          <Button type="submit" variant="soft" disabled={update.isPending || !secret.trim()}>
            Save
          </Button>
        </form>
      </div>
      <p className="text-muted">
        {lastEventAt
          ? `Last event ${formatRelativeTime(lastEventAt)}${type}. ${formatNumber(eventsForwarded)} forwarded.`
          : 'No events yet.'}
        {lastError && ` ${lastError}`}
      </p>
      <p className="text-muted">
        In the app, call {IDENTIFY} with the same user id you give Superwall.
      </p>
      <Button
        variant="ghost"
        size="xs"
        className="justify-self-start"
        disabled={update.isPending}
        onClick={() => update.mutate({ rotate: true })}
      >
        New URL
      </Button>
    </>
  );
}
