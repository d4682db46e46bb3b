/** Cloudflare's e-mail sending with the company's account. */

import type { HttpBindings } from '@hono/node-server';
import { type Context, Hono } from 'hono';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import { asArray, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { addressVariables } from '#node/service-addresses.ts';
import type { Company } from './company.ts';
import { type DemoService, startService } from './service.ts';

type CloudflareMailService = DemoService & {
  variables: Record<string, string>;
  accountId: string;
  apiToken: string;
  /** As they were sent. */
  emails: LooseRecord[];
  /** Addresses that bounced or complained before: their mails are accepted, and go nowhere. */
  suppressed: Set<string>;
  /** As after sending was switched off for the domain. */
  disable: () => void;
};

const ERRORS = {
  10001: [400, 'invalid_request_schema'],
  10002: [500, 'internal_server'],
  10004: [429, 'throttled'],
  10101: [401, 'authentication.unauthorized'],
  10102: [403, 'authentication.forbidden'],
  10202: [400, 'email.invalid'],
  10203: [403, 'email.sending_disabled'],
} as const;

export async function startCloudflareMail(company: Company): Promise<CloudflareMailService> {
  const accountId = '5f3c0a9e1b7d4862a0c4e6f81d2b3a57';
  const apiToken = 'lanternrow-cloudflare-token';
  const domain = company.ownerEmail.split('@')[1];
  const emails: LooseRecord[] = [];
  const suppressed = new Set<string>();
  let isDisabled = false;

  const app = new Hono<{ Bindings: HttpBindings }>();
  app.use(async (c, next) => {
    if (c.req.header('authorization') !== `Bearer ${apiToken}`) return refuse(c, 10101);
    return next();
  });
  app.post('/accounts/:account/email/sending/send', async (c) => {
    if (c.req.param('account') !== accountId) return refuse(c, 10102);
    const body = fieldsOf(await c.req.json());
    const from = typeof body.from === 'string' ? body.from : String(fieldsOf(body.from).address);
    const to = addressesOf(body.to);
    if (!from.includes('@') || to.length === 0 || !body.subject) return refuse(c, 10001);
    if (!body.html && !body.text) return refuse(c, 10202);
    if (isDisabled || from.split('@')[1] !== domain) return refuse(c, 10203);
    emails.push(body);
    const recipients = [...to, ...addressesOf(body.cc), ...addressesOf(body.bcc)];
    return c.json({
      success: true,
      errors: [],
      messages: [],
      result: {
        message_id: `<${emails.length}.demo@${domain}>`,
        delivered: recipients.filter((address) => !suppressed.has(address)),
        permanent_bounces: [],
        queued: [],
        suppressed_recipients: recipients.filter((address) => suppressed.has(address)),
      },
    });
  });

  const service = await startService(app, (status) => errorBody(status === 429 ? 10004 : 10002));
  return {
    ...service,
    variables: addressVariables({ cloudflare: service.address }),
    accountId,
    apiToken,
    emails,
    suppressed,
    disable: () => {
      isDisabled = true;
    },
  };
}

/** One address or a list of them. */
const addressesOf = (value: unknown): string[] =>
  typeof value === 'string' ? [value] : asArray(value).map(String);

const errorBody = (code: keyof typeof ERRORS) => ({
  success: false,
  errors: [{ code, message: `email.sending.error.${ERRORS[code][1]}` }],
  messages: [],
  result: null,
});

const refuse = (c: Context, code: keyof typeof ERRORS) =>
  c.json(errorBody(code), ERRORS[code][0] as ContentfulStatusCode);
