/** Events that an owner's own systems send, such as a crash reporter's. */

import { coreRoute } from './route.ts';
import type { SignalSeverity } from './signals.ts';

/** Where events go, and what signs them. */
export type CustomWebhookConfig = {
  url: string;
  /** Of an HMAC-SHA256 over the body as it is sent. */
  secret: string;
  /** Carries the signature in hexadecimal digits. */
  signatureHeader: string;
};

type InboundEvent = {
  token: string;
  summary: string;
  /** The owner's first live app when left out. */
  appId?: string;
  severity?: SignalSeverity;
  /** Events with the same one are one signal while it stands. */
  fingerprint?: string;
  metricPath?: string;
  magnitude?: number;
  kind?: string;
};

export type RecordedEvent =
  { recorded: true; signalId: string } | { recorded: false; reason: 'missing_summary' | 'no_app' };

export const customWebhookRoutes = {
  getCustomWebhook: coreRoute<object, CustomWebhookConfig>()('GET', '/cofounder/webhooks'),
  /** The old address and secret stop working at once. */
  rotateCustomWebhook: coreRoute<object, CustomWebhookConfig>()(
    'POST',
    '/cofounder/webhooks/rotate',
  ),
};

export const inboundEventRoutes = {
  receiveCustomEvent: coreRoute<InboundEvent, RecordedEvent>()(
    'POST',
    '/cofounder/webhooks/custom/:token',
  ),
};
