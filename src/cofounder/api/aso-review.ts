/** The owner's review of an app's store texts and search terms. */

import type { asoReviewRoutes } from '#common/api/aso-review.ts';
import { asArray, trimmedText } from '#common/loose-values.ts';
import type { Handler } from '#server/api/area.ts';
import { isAppOfSeat, ownerOf, refuseSeat } from '#server/api/requests.ts';
import { error, ok, type ServerContext } from '#server/http.ts';
import { applyAsoReview } from '../aso-review/apply.ts';
import { dismissAsoKeyword } from '../aso-review/dismissals.ts';
import { buildAsoReview } from '../aso-review/review.ts';

const missing = (c: ServerContext, message: string) => error(c, 'INVALID_INPUT', message, 400);

const textsOf = (value: unknown): string[] =>
  asArray(value).flatMap((entry) => trimmedText(entry) ?? []);

export const getAsoReview: Handler<typeof asoReviewRoutes.getAsoReview> = async (c, given) => {
  const appId = trimmedText(given.appId);
  if (!appId) return missing(c, 'appId is required');
  if (!isAppOfSeat(c, appId)) return refuseSeat(c);
  return ok(c, await buildAsoReview(ownerOf(c), appId));
};

export const applyAsoReviewSelection: Handler<
  typeof asoReviewRoutes.applyAsoReviewSelection
> = async (c, given) => {
  const [appId, locale] = [trimmedText(given.appId), trimmedText(given.locale)];
  const [add, remove] = [textsOf(given.add), textsOf(given.remove)];
  if (!appId || (add.length + remove.length > 0 && !locale)) {
    return missing(c, 'appId is required, and locale when adding or removing keywords');
  }
  if (!isAppOfSeat(c, appId)) return refuseSeat(c);
  const fieldActionIds = textsOf(given.fieldActionIds);
  const selection = { appId, ...(locale && { locale }), add, remove, fieldActionIds };
  return ok(c, await applyAsoReview(ownerOf(c), selection));
};

export const dismissAsoReviewKeyword: Handler<
  typeof asoReviewRoutes.dismissAsoReviewKeyword
> = async (c, given) => {
  const appId = trimmedText(given.appId);
  const locale = trimmedText(given.locale);
  const keyword = trimmedText(given.keyword);
  if (!appId || !locale || !keyword) return missing(c, 'appId, locale and keyword are required');
  if (!isAppOfSeat(c, appId)) return refuseSeat(c);
  await dismissAsoKeyword(ownerOf(c), appId, locale, keyword);
  return ok(c, { dismissed: true });
};
