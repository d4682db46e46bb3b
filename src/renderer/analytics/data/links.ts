/** Smart links: one for each campaign of an app, or for a post. */

import { useMutation, useQueryClient } from '@tanstack/react-query';
import type { SmartLinkInput } from '#common/analytics.ts';
import { callApp } from './calls.ts';
import { appAnalyticsKeys } from './keys.ts';

const linkPath = (linkId: string) => `/links/${encodeURIComponent(linkId)}`;

/** `reads` are those of the app that change with it. */
function useLinkMutation<Input>(
  key: string,
  run: (input: Input) => Promise<unknown>,
  reads: readonly string[] = ['links'],
) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: run,
    onSuccess: () =>
      Promise.all(
        reads.map((read) =>
          queryClient.invalidateQueries({ queryKey: [...appAnalyticsKeys.app(key), read] }),
        ),
      ),
  });
}

const createLink = (key: string) => (input: SmartLinkInput) =>
  callApp(key, 'POST', '/links', input);

export const useCreateSmartLink = (key: string) => useLinkMutation(key, createLink(key));

/** The post shows its link too. */
export const useCreatePostLink = (key: string) =>
  useLinkMutation(key, createLink(key), ['organic', 'links']);

export const useUpdateSmartLink = (key: string) =>
  useLinkMutation(key, ({ linkId, input }: { linkId: string; input: SmartLinkInput }) =>
    callApp(key, 'PATCH', linkPath(linkId), input),
  );

export const useDeleteSmartLink = (key: string) =>
  useLinkMutation(key, (linkId: string) => callApp(key, 'DELETE', linkPath(linkId)));
