/** Changes what customers are offered through RevenueCat. */

import { resolveProjectId, setCurrentOffering } from '#integrations/revenuecat/client.ts';
import {
  getAllRevenueCatCredentialsFull,
  type RevenueCatCredentials,
} from '#integrations/revenuecat/credentials.ts';
import { listOfferings } from '#integrations/revenuecat/offerings.ts';
import { type ActionProvider, refusal } from '../executor-interface.ts';

export const RevenueCatProvider: ActionProvider = {
  async execute(action, { ownerEmail }) {
    if (action.type !== 'revenuecat_experiment') {
      return refusal(`RevenueCatProvider does not handle action type: ${action.type}`);
    }
    const accounts = await getAllRevenueCatCredentialsFull(String(ownerEmail));
    if (accounts.length === 0) {
      return refusal('RevenueCat not connected — link RevenueCat in Settings → Connections.');
    }
    const { offeringId, offeringName } = action;
    for (const { secretKey, projectId } of accounts) {
      const project = await resolveProjectId(secretKey, projectId);
      const isOnly = accounts.length === 1;
      if (isOnly || (await hasOffering({ secretKey, projectId: project }, offeringId))) {
        const { id } = await setCurrentOffering(secretKey, project, offeringId);
        return { success: true, externalId: id };
      }
    }
    return refusal(`None of your projects has the offering "${offeringName}" (${offeringId}).`);
  },
};

type Project = Pick<RevenueCatCredentials, 'secretKey'> & { projectId: string };

const hasOffering = async ({ secretKey, projectId }: Project, offeringId: string) =>
  (await listOfferings(secretKey, projectId)).some(({ id }) => id === offeringId);
