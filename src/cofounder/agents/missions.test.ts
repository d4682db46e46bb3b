import { beforeEach, expect, test } from 'vitest';
import type { MissionStep } from '#common/missions.ts';
import { testDatabase } from '#server/database/test-database.ts';
import {
  approveMission,
  cancelMission,
  endInterruptedMissions,
  endLostMissions,
  findOpenMission,
  getMission,
  listMissions,
  markMissionCompleted,
  markMissionFailed,
  markMissionRunning,
  proposeMission,
  reopenMissionForRetry,
  updateMissionSteps,
} from './missions.ts';

const { clear } = await testDatabase();
beforeEach(clear);

const ownerEmail = 'ida@example.com';
const propose = async () => {
  const proposed = await proposeMission({
    ownerEmail,
    appId: '7',
    kind: 'asc_localization',
    title: 't'.repeat(250),
    objective: '',
    source: 'manual',
  });
  return { ...proposed, id: proposed.mission?.id ?? '' };
};

const steps: MissionStep[] = [
  { id: 'analyze', label: 'Analyze', status: 'completed' },
  { id: 'localize', label: 'Localize', status: 'completed', result: { results: ['de-DE'] } },
];

test('an app has one open mission of a kind at a time', async () => {
  const [{ id, created }, second] = [await propose(), await propose()];
  expect(created).toBe(true);
  expect(second).toMatchObject({ id, created: false });
  expect((await getMission(id))?.title).toHaveLength(200);
  expect(await approveMission(id, 'else@example.com', ownerEmail)).toBeNull();
  expect(await approveMission(id, ownerEmail, ownerEmail)).toMatchObject({ status: 'approved' });
  expect(await approveMission(id, ownerEmail, ownerEmail)).toBeNull();
  expect(await cancelMission(id, ownerEmail)).toMatchObject({ status: 'cancelled' });
  expect(await cancelMission(id, ownerEmail)).toBeNull();
  expect(await findOpenMission(ownerEmail, '7', 'asc_localization')).toBeNull();
  expect((await propose()).created).toBe(true);
  expect(await listMissions(ownerEmail, { statuses: [] })).toHaveLength(2);
  expect(await listMissions(ownerEmail, { appId: '7', statuses: ['cancelled'] })).toHaveLength(1);
  expect(await getMission('no uuid')).toBeNull();
});

test('a run that fails can be taken up again, and ends nothing that was cancelled', async () => {
  const { id } = await propose();
  await approveMission(id, ownerEmail, ownerEmail);
  await markMissionRunning(id, 'run', steps);
  await updateMissionSteps(id, steps, 1, { params: { publish: true } });
  await markMissionFailed(id, steps, 'e'.repeat(1200));
  const retried = await reopenMissionForRetry(id, ownerEmail);
  expect(retried).toMatchObject({ status: 'approved', lastError: null, currentStepIndex: 1 });
  expect(retried?.steps).toMatchObject([
    { status: 'completed' },
    { status: 'pending', result: { results: ['de-DE'] } },
  ]);
  await markMissionRunning(id, 'run 2', steps);
  await cancelMission(id, ownerEmail);
  expect(await markMissionCompleted(id, steps, 'Done')).toBe(false);
  expect(await getMission(id)).toMatchObject({ status: 'cancelled', resultSummary: null });
});

test('what a quit interrupted can be retried, unless another has taken its place', async () => {
  const { id } = await propose();
  await approveMission(id, ownerEmail, ownerEmail);
  await endInterruptedMissions(ownerEmail);
  expect(await getMission(id)).toMatchObject({
    status: 'failed',
    lastError: expect.stringContaining('Interrupted'),
  });
  await propose();
  expect(await reopenMissionForRetry(id, ownerEmail)).toBeNull();
});

test('a mission is lost when its process writes nothing for long', async () => {
  const { id } = await propose();
  await approveMission(id, ownerEmail, ownerEmail);
  await markMissionRunning(id, 'run', steps);
  await endLostMissions();
  expect(await getMission(id)).toMatchObject({ status: 'running' });
  await endLostMissions(new Date(Date.now() + 21 * 60_000));
  expect(await getMission(id)).toMatchObject({ status: 'failed' });
});
