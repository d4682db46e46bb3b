/** Changes the owner's Meta campaigns. */

import { requireMetaAds } from '#integrations/meta-ads/connection-store.ts';
import {
  updateMetaBudget,
  updateMetaObjectStatus,
} from '#integrations/meta-ads/graph-operations.ts';
import { type ActionProvider, refusal } from '../executor-interface.ts';

export const MetaAdsWriteProvider: ActionProvider = {
  async execute(action, { ownerEmail: owner }) {
    if (action.type !== 'meta_campaign_update') {
      return refusal(`MetaAdsWriteProvider does not handle action type: ${action.type}`);
    }
    if (!owner) return refusal('Meta Ads: missing ownerEmail');
    const { objectId, operation, dailyBudgetMinor = 0 } = action;
    const connection = await requireMetaAds(String(owner));
    if (operation !== 'set_budget') {
      const status = operation === 'pause' ? 'PAUSED' : 'ACTIVE';
      await updateMetaObjectStatus(connection, objectId, status);
    } else if (dailyBudgetMinor > 0) {
      await updateMetaBudget(connection, objectId, {
        dailyBudgetMinor: Math.round(dailyBudgetMinor),
      });
    } else {
      return refusal('set_budget requires a positive dailyBudgetMinor.');
    }
    return { success: true, externalId: objectId };
  },
};
