/** Signs a person in through the browser, as a new user does. */

import type { Instance } from './harness.ts';

export const MAYA = { name: 'Maya Holm', email: 'maya@lanternrow.example' };

/** Waits until the dashboard shows. The account comes from the local service and is made on the way. */
export async function signIn({ page }: Pick<Instance, 'page'>, person = MAYA): Promise<void> {
  const opened = page.context().waitForEvent('page');
  await page
    .getByRole('button', { name: /^Continue/ })
    .first()
    .click();
  const browserTab = await opened;
  await browserTab.getByLabel('Name').fill(person.name);
  await browserTab.getByLabel('E-mail').fill(person.email);
  await browserTab.getByRole('button', { name: 'Continue' }).click();
  await page.getByRole('heading', { name: 'Overview' }).waitFor();
}
