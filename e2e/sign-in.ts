import type { Instance } from './harness.ts';

/**
 * Names a user to the co-founder on this machine, which leaves the signature to the hosted service. Not for
 * an instance whose page is signed in: the co-founder serves one user, and a second one cuts off the first.
 */
export function accessTokenOf(email: string): string {
  const claims = { sub: '00000000-0000-4000-8000-000000000001', email };
  return `.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.`;
}

/** Signs in as a new or known user of the local service, through its own page. */
export async function signIn({ page }: Instance, email = 'maren@lanternrow.example') {
  const opened = page.waitForEvent('popup');
  await page
    .getByRole('button', { name: /^Continue / })
    .first()
    .click();
  const tab = await opened;
  await tab.getByLabel('Name').fill('Maren Holt');
  await tab.getByLabel('Email').fill(email);
  await tab.getByRole('button', { name: 'Continue' }).click();
  // It says that it waits for the browser, until the window takes its place.
  await page.getByText('Waiting for browser…').waitFor({ state: 'detached' });
}
