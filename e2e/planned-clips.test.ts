import { expect, test } from 'vitest';
import { sessionStorageKey } from '#bridge/hosted-service.ts';
import { type ApiRequest, requestOf } from '#common/api/request.ts';
import { socialPostRoutes } from '#common/api/social.ts';
import { clipPostRoutes, clipRoutes } from '#common/api/ugc.ts';
import { fieldsOf } from '#common/loose-values.ts';
import type { SocialPost } from '#common/social.ts';
import type { PublicClip } from '#common/ugc.ts';
import { createCompany } from '../demo/company.ts';
import { besideHostedService } from './hosted.ts';
import { partsOf } from './screen.ts';

const company = createCompany({ days: 10 });
const running = besideHostedService(company);
const { button } = partsOf(() => running.instance.page);

test('a planned clip shows its post, and is rejected together with it', async () => {
  const { instance, hosted } = running;
  const { page } = instance;
  const consent = new URLSearchParams({ state: `tiktok ${company.ownerEmail}`, code: 'given' });
  await fetch(`${hosted.address}/social/callback?${consent}`);

  await button('UGC').click();
  await page.getByRole('tab', { name: 'Creators' }).click();
  await button('New persona').click();
  await button(/Leo · Student/).click();
  await page.getByLabel('Name').fill('Leonard');
  await button('Use Leonard').click();
  await button('Generate looks').click();
  await button('Candidate for the look').first().click();
  await button('Use as look').click();
  await button('New clip').click();
  await page.getByLabel('Script').fill('Low tide is at six.');
  await button('Continue').click();
  await button('Approve').click();
  const review = page.getByRole('dialog', { name: 'Approve clip' });
  await review.getByRole('checkbox').first().waitFor();
  for (const point of await review.getByRole('checkbox').all()) await point.click();
  await review.getByRole('button', { name: 'Approve' }).click();

  await button('Schedule').click();
  const planning = page.getByRole('dialog', { name: 'Schedule post' });
  await planning.getByRole('checkbox').click();
  await planning.getByLabel('When').fill('2099-05-04T09:00');
  expect(await planning.getByLabel('Caption').inputValue()).toBe('Made with AI.');
  await planning.getByLabel('Caption').fill('Never late for the tide');
  await planning.getByRole('button', { name: 'Schedule' }).click();
  await page.getByText('May 4, 09:00 AM').waitFor();
  await expect.poll(() => button('Schedule').count()).toBe(0);
  await instance.picture('planned-clip');

  // As after an answer that was lost on the way.
  const key = sessionStorageKey({ databaseUrl: hosted.address });
  const session = JSON.parse((await instance.call('authStorageGet', key)) ?? '{}');
  const ask = async (request: ApiRequest) => {
    const accessToken: string = session.access_token;
    const reply = await instance.call('callAuthenticatedApi', { accessToken, ...request });
    return fieldsOf(reply.data).data;
  };
  const readPosts = async () =>
    (
      (await ask(requestOf(socialPostRoutes.listPosts, { page: 1, limit: 50 }))) as SocialPost[]
    ).filter(({ content }) => content === 'Never late for the tide');
  const [post] = await readPosts();
  const { clips } = (await ask(requestOf(clipRoutes.listClips, {}))) as { clips: PublicClip[] };
  await ask(
    requestOf(clipPostRoutes.scheduleClip, {
      clipId: String(clips[0]?.id),
      accountIds: post?.social_media_platform_posts.map((one) => one.account_id) ?? [],
      ...{ scheduledFor: post?.scheduled_for ?? null, caption: 'Never late for the tide' },
      timezone: 'UTC',
    }),
  );
  expect(await readPosts()).toEqual([expect.objectContaining({ id: post?.id })]);

  await button('Reject').click();
  await instance.picture('reject-planned-clip');
  await button('Reject and delete the post').click();
  await page.getByText('Rejected').waitFor();
  await page.getByText('May 4, 09:00 AM').waitFor({ state: 'detached' });
  await button('Social Media').click();
  await page.getByText('Never late for the tide').waitFor({ state: 'detached' });
});
