/** What the screens change. What a change outdates loads again, without anybody waiting for it. */

import { type QueryKey, useMutation, useQueryClient } from '@tanstack/react-query';
import type {
  AiVisibilityBootstrapResult,
  AiVisibilitySettingsChange,
  PromptStyle,
  TrackedStatus,
} from '#common/ai-visibility.ts';
import { withQuery } from '#renderer/data/orvanta-client.ts';
import { markBootstrapQueued } from './bootstrap-queued.ts';
import { type AiVisibilityError, apiSend } from './calls.ts';
import { aiVisibilityKeys } from './keys.ts';

function useChange<Input, Reply = unknown>(
  send: (input: Input) => Promise<Reply>,
  outdated: (input: Input) => readonly QueryKey[] = () => [aiVisibilityKeys.all],
  onSuccess?: (reply: Reply, input: Input) => void,
) {
  const queryClient = useQueryClient();
  return useMutation<Reply, AiVisibilityError, Input>({
    mutationFn: send,
    onSuccess: (reply, input) => {
      onSuccess?.(reply, input);
      for (const queryKey of outdated(input)) void queryClient.invalidateQueries({ queryKey });
    },
  });
}

type OfApp = { appId: string };
type InCountry = OfApp & { country?: string };

export const useUpdateAiVisibilitySettings = () =>
  useChange(
    ({ appId, country = 'us', ...change }: InCountry & AiVisibilitySettingsChange) =>
      apiSend('PUT', withQuery(`/${appId}/settings`, { country }), change),
    ({ appId, country = 'us' }) => [
      aiVisibilityKeys.settings(appId, country),
      aiVisibilityKeys.status(appId, country),
    ],
  );

/** Answers at once; intents, prompts and the first scan follow within minutes. */
export const useBootstrapAiVisibility = () =>
  useChange(
    ({ appId, country = 'us', language = 'en' }: InCountry & { language?: string }) =>
      apiSend<AiVisibilityBootstrapResult>(
        'POST',
        withQuery(`/${appId}/bootstrap`, { country, language }),
      ),
    ({ appId, country = 'us' }) => [
      aiVisibilityKeys.settings(appId, country),
      aiVisibilityKeys.intents(appId, country, 'chatgpt'),
      aiVisibilityKeys.storefronts(appId),
      aiVisibilityKeys.status(appId, country),
      aiVisibilityKeys.catalog(),
    ],
    ({ taskRunId, alreadyBootstrapped }, { appId, country = 'us' }) => {
      if (taskRunId && !alreadyBootstrapped) markBootstrapQueued(appId, country, taskRunId);
    },
  );

export const useRunAiVisibilityScan = () =>
  useChange(
    ({ appId, country = 'us' }: InCountry) =>
      apiSend('POST', withQuery(`/${appId}/runs`, { country })),
    ({ appId, country = 'us' }) => [
      aiVisibilityKeys.status(appId, country),
      aiVisibilityKeys.runs(appId, country),
    ],
  );

type IntentTexts = { label: string; description: string | null };

export const useCreateIntent = () =>
  useChange(
    ({
      appId,
      country = 'us',
      language = 'en',
      ...intent
    }: InCountry & IntentTexts & { language?: string }) =>
      apiSend('POST', withQuery(`/${appId}/intents`, { country, language }), intent),
  );

export const useUpdateIntent = () =>
  useChange(
    ({
      appId,
      intentId,
      ...change
    }: OfApp & { intentId: string } & (IntentTexts | { status: TrackedStatus })) =>
      apiSend('PATCH', `/${appId}/intents/${intentId}`, change),
  );

export const useDeleteIntent = () =>
  useChange(({ appId, intentId }: OfApp & { intentId: string }) =>
    apiSend('PATCH', `/${appId}/intents/${intentId}`, { status: 'archived' }),
  );

type PromptTexts = { text: string; style: PromptStyle };

export const useCreatePrompt = () =>
  useChange(
    ({
      appId,
      intentId,
      country = 'us',
      language = 'en',
      ...prompt
    }: InCountry & PromptTexts & { intentId: string; language?: string }) =>
      apiSend(
        'POST',
        withQuery(`/${appId}/intents/${intentId}/prompts`, { country, language }),
        prompt,
      ),
  );

export const useUpdatePrompt = () =>
  useChange(
    ({
      appId,
      promptId,
      ...change
    }: OfApp & { promptId: string } & (PromptTexts | { status: TrackedStatus })) =>
      apiSend('PATCH', `/${appId}/prompts/${promptId}`, change),
  );

export const useDeletePrompt = () =>
  useChange(({ appId, promptId }: OfApp & { promptId: string }) =>
    apiSend('PATCH', `/${appId}/prompts/${promptId}`, { status: 'archived' }),
  );

export const useGenerateAiVisibilityFixes = () =>
  useChange(
    ({ appId, intentId, country = 'us' }: InCountry & { intentId: string }) =>
      apiSend('POST', withQuery(`/${appId}/intents/${intentId}/fixes/generate`, { country })),
    ({ appId, country = 'us' }) => [
      aiVisibilityKeys.fixesOfApp(appId),
      aiVisibilityKeys.settings(appId, country),
    ],
  );

export const useShipAiVisibilityFix = () =>
  useChange(
    ({
      appId,
      fixId,
      country = 'us',
      targetUrl,
    }: InCountry & { fixId: string; targetUrl?: string | null }) =>
      apiSend(
        'POST',
        withQuery(`/${appId}/fixes/${fixId}/ship`, { country }),
        targetUrl === undefined ? undefined : { targetUrl },
      ),
  );

export const useDismissAiVisibilityFix = () =>
  useChange(
    ({ appId, fixId }: OfApp & { fixId: string }) =>
      apiSend('PATCH', `/${appId}/fixes/${fixId}`, { status: 'dismissed' }),
    ({ appId }) => [aiVisibilityKeys.fixesOfApp(appId)],
  );
