import type { Mission } from '#common/missions.ts';
import { DAY_MS } from '#common/times.ts';
import { listMissions } from '../../../agents/missions.ts';

const MAX_MISSIONS = 20;
const ENDED_DAYS = 7;

/** Those that are open, and those that have ended since the last briefings. */
export async function loadRecentMissions(
  ownerEmail: string,
  appId: string,
  now = Date.now(),
): Promise<Mission[]> {
  const missions = await listMissions(ownerEmail, { appId, limit: MAX_MISSIONS });
  return missions.filter(({ status, completedAt, updatedAt }) => {
    if (status === 'cancelled') return false;
    const isOpen = status !== 'completed' && status !== 'failed';
    return isOpen || now - Date.parse(completedAt ?? updatedAt) < ENDED_DAYS * DAY_MS;
  });
}
