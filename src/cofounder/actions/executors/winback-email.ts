/**
 * Sends the owner a campaign that is ready to run. The co-founder never writes to an app's customers by
 * itself.
 */

import { isSent } from '#server/email/message.ts';
import { sendEmail } from '#server/email/sending.ts';
import { findOwnerApp, loadOwnerApps } from '#server/owner-apps.ts';
import { type ActionProvider, refusal } from '../executor-interface.ts';

export const EmailLifecycleProvider: ActionProvider = {
  async execute(action, credentials, { appId }) {
    if (action.type !== 'lifecycle_campaign') {
      return refusal(`EmailLifecycleProvider does not handle action type: ${action.type}`);
    }
    const ownerEmail = String(credentials.ownerEmail);
    const app = findOwnerApp(await loadOwnerApps(ownerEmail), String(appId));
    // What draws e-mails is large, and most owners never send this one.
    const { buildWinbackBriefEmail } = await import('./winback-letter.ts');
    const message = await buildWinbackBriefEmail(ownerEmail, app?.app_name || 'your app', action);
    const result = await sendEmail(message);
    if (isSent(result)) return { success: true, externalId: result.id ?? `winback:${Date.now()}` };
    return result.ok
      ? refusal('No mail account is connected that reaches you, so nothing was sent.', 'config')
      : refusal(result.error ?? 'Email send failed');
  },
};
