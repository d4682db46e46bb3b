import { expect, test } from 'vitest';
import { isAccountLevelPath, isPersonalPath, minRoleForRequest } from './role-policy.ts';

test.each([
  ['GET', '/v1/cofounder/preferences', 'viewer'],
  ['POST', '/v1/cofounder/ask', 'editor'],
  ['DELETE', '/cofounder/preferences', 'admin'],
  ['put', '/v1/cofounder/llm/settings', 'admin'],
  ['POST', '/auth/create-key', 'owner'],
  ['PATCH', '/connect/google-play/credentials', 'admin'],
  ['PATCH', '/connect/Google/credentials', 'editor'],
  ['POST', '/connect/tiktok-ads/advertisers/77/default', 'admin'],
  ['POST', '/connect/tiktok-ads/advertisers/7/7/default', 'editor'],
  ['PUT', '/connect/tiktok-ads/advertisers/selection', 'admin'],
  ['PUT', '/connect/meta-ads/ad-accounts/selection', 'admin'],
  ['DELETE', '/v1/workspaces/1/members/2', 'viewer'],
  ['PROPFIND', '/cofounder/preferences', 'editor'],
  ['POST', '/v1cofounder/preferences', 'editor'],
])('%s %s needs %s', (method, path, role) => {
  expect(minRoleForRequest({ method, path })).toBe(role);
});

test.each([
  ['/v1/devices/1', true, false],
  ['/v1/auth/me', true, false],
  ['/auth/me/keys', false, false],
  ['/workspaces/1', false, false],
  ['/cofounder/integrations/telegram/link', true, true],
  ['/cofounder/integrations', false, true],
  ['/connect/meta-ads/campaigns', false, true],
  ['/connect/revenuecat/oauth/start', false, true],
  ['/v1', false, false],
])('%s: personal %s, account-level %s', (path, isPersonal, isAccountLevel) => {
  expect(isPersonalPath({ path })).toBe(isPersonal);
  expect(isAccountLevelPath({ path })).toBe(isAccountLevel);
});
