/** The specialist of search may propose to bring the app's page into further languages. */

import type { SpecialistAgentId } from '#common/cofounder-preferences.ts';
import type { SpecialistAgentReport } from '#common/daily-report-schemas.ts';
import {
  type LocalizationMissionPlan,
  planLocalizationMission,
} from '#integrations/growth/localization/mission-planner.ts';
import { LOCALIZATION_MISSION } from '../../../agents/aso-localization-mission/run.ts';
import { findOpenMission, listMissions, proposeMission } from '../../../agents/missions.ts';
import { notifyMissionProposed } from '../../../messaging/mission-notices.ts';
import type { Field } from './field-data.ts';

type Proposal = NonNullable<SpecialistAgentReport['missionProposal']>;

const RECENT_MISSIONS = 5;

/** Null where there is nothing to propose, or a mission is open already. */
export async function findMissionToPropose(
  agentId: SpecialistAgentId,
  { app: { ownerEmail, appId, storeAppId, platform }, internal }: Field,
): Promise<LocalizationMissionPlan | null> {
  if (agentId !== 'aso' || platform !== 'apple' || internal) return null;
  const open = await findOpenMission(ownerEmail, appId, LOCALIZATION_MISSION);
  return open ? null : planLocalizationMission(ownerEmail, storeAppId);
}

export async function describeMissionToPropose(
  plan: LocalizationMissionPlan,
  { app: { ownerEmail, appId } }: Field,
): Promise<string> {
  const recent = await listMissions(ownerEmail, { appId, limit: RECENT_MISSIONS });
  const lines = recent.map(
    ({ title, status, resultSummary, createdAt }) =>
      `- ${createdAt.slice(0, 10)} "${title}": ${status}${resultSummary ? `, ${resultSummary}` : ''}`,
  );
  return `## A mission that you may propose
${plan.rationale}
Worthwhile languages: ${plan.targetLocales.join(', ')}
Set \`missionProposal\` (kind "${LOCALIZATION_MISSION}") only if these figures speak for it. One approval of the owner covers the whole way: translation, publication in App Store Connect, and the check afterwards.
Earlier missions:
${lines.join('\n') || 'None.'}`;
}

/** Only in languages that the figures speak for, whatever the model names. */
export async function storeMissionProposal(
  { title, objective, rationale, estimatedImpact, targetLocales }: Proposal,
  plan: LocalizationMissionPlan,
  { app: { ownerEmail, appId, appName } }: Field,
): Promise<void> {
  const chosen = plan.targetLocales.filter((locale) => targetLocales.includes(locale));
  const { mission, created } = await proposeMission({
    ownerEmail,
    appId,
    agentId: 'aso',
    kind: LOCALIZATION_MISSION,
    title,
    objective,
    source: 'specialist',
    params: {
      sourceLocale: plan.sourceLocale,
      targetLocales: chosen.length > 0 ? chosen : plan.targetLocales,
      publish: true,
      rationale,
      ...(estimatedImpact && { estimatedImpact }),
    },
  });
  if (mission && created) await notifyMissionProposed(mission, appName);
}
