import type { LooseRecord } from '#common/loose-values.ts';
import { apiSend } from './calls.ts';
import { cofounderKeys } from './keys.ts';
import { pollWhile, useCofounderChange, useCofounderQuery, withParameters } from './requests.ts';

type MissionFilter = { appId?: string; status?: string; enabled?: boolean };

export const useMissions = ({ appId, status, enabled }: MissionFilter = {}) =>
  useCofounderQuery<{ missions: (LooseRecord & { status: string })[]; count: number }>(
    [...cofounderKeys.missions, appId, status],
    appId || status ? withParameters('/missions', { appId, status }) : '/missions',
    {
      enabled,
      retries: 1,
      refetchInterval: pollWhile(10_000, ({ missions }) =>
        missions.some((mission) => mission.status === 'running' || mission.status === 'approved'),
      ),
    },
  );

export const useApproveMission = () =>
  useCofounderChange(
    ({ missionId }: { missionId: string }) => apiSend('POST', `/missions/${missionId}/approve`),
    cofounderKeys.missions,
  );

export const useCancelMission = () =>
  useCofounderChange(
    ({ missionId }: { missionId: string }) => apiSend('POST', `/missions/${missionId}/cancel`),
    cofounderKeys.missions,
  );

/** Those that anybody may install; official ones first, then the most used. */
export const useAgentTemplates = () =>
  useCofounderQuery<{ templates: LooseRecord[]; count: number }>(
    cofounderKeys.agentTemplates,
    '/agent-templates',
  );

export const useInstallAgentTemplate = () =>
  useCofounderChange(
    ({ slug, appIds }: { slug: string; appIds?: string[] }) =>
      apiSend<{ agentId: string; install: LooseRecord }>('POST', `/agent-templates/${slug}/use`, {
        appIds,
      }),
    cofounderKeys.preferences,
    cofounderKeys.agentTemplates,
  );

type NewAgentTemplate = LooseRecord & { slug: string; title: string; baseAgentId: string };

export const usePublishAgentTemplate = () =>
  useCofounderChange(
    (template: NewAgentTemplate) =>
      apiSend<{ template: LooseRecord }>('POST', '/agent-templates', template),
    cofounderKeys.agentTemplates,
  );
