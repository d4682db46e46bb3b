/** What the screens change, with what each change outdates. */

import {
  aiVisibilityRoutes as routes,
  aiVisibilityScanRoutes as scans,
} from '#common/api/ai-visibility.ts';
import type { InputOf } from '#common/api/route.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { useApiChange } from '#renderer/data/api/hooks.ts';
import { markBootstrapQueued } from './bootstrap-queued.ts';

export const useUpdateAiVisibilitySettings = () =>
  useApiChange(routes.updateSettings, routes.getSettings, routes.getStatus);

async function setUp(app: InputOf<typeof scans.setUpAiVisibility>): Promise<void> {
  const { taskRunId, alreadyBootstrapped } = await callApi(scans.setUpAiVisibility, app);
  if (taskRunId && !alreadyBootstrapped) markBootstrapQueued(app.appId, app.country, taskRunId);
}

export const useBootstrapAiVisibility = () => useApiChange(setUp, routes);

export const useRunAiVisibilityScan = () =>
  useApiChange(scans.scanAiVisibility, routes.getStatus, routes.listRuns);

export const useCreateIntent = () => useApiChange(routes.createIntent, routes);
export const useUpdateIntent = () => useApiChange(routes.updateIntent, routes);
export const useCreatePrompt = () => useApiChange(routes.createPrompt, routes);
export const useUpdatePrompt = () => useApiChange(routes.updatePrompt, routes);

export const useGenerateAiVisibilityFixes = () =>
  useApiChange(scans.generateAiVisibilityFixes, routes.listFixes, routes.getSettings);

export const useShipAiVisibilityFix = () => useApiChange(routes.shipFix, routes);
export const useDismissAiVisibilityFix = () => useApiChange(routes.dismissFix, routes.listFixes);
