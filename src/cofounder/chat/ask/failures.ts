/** Questions that got no answer, kept for whoever looks into the reason. */

import { cutText } from '#common/short-text.ts';
import { createLogger } from '#node/logger.ts';
import { supabase } from '#server/database/client.ts';

const MAX_CHARS = 2000;

const log = createLogger('cofounder-ask-failures');

export async function recordAskFailure({
  ownerEmail,
  appId,
  sourceChannel,
  question,
  error,
}: {
  ownerEmail: string;
  appId?: string | null;
  sourceChannel: string;
  question: string;
  error: unknown;
}): Promise<void> {
  const message = error instanceof Error ? error.message : String(error ?? '');
  try {
    const stored = await supabase.from('cofounder_ask_failures').insert({
      owner_email: ownerEmail,
      app_id: appId ?? null,
      source_channel: sourceChannel,
      question: cutText(question, MAX_CHARS),
      error: cutText(message || 'unknown error', MAX_CHARS),
    });
    if (stored.error) log.warn('could not record ask failure', stored.error);
  } catch (failure) {
    log.warn('could not record ask failure', failure);
  }
}
