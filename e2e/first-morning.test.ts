/** The whole way of a new owner: from an empty profile to the first briefing and an applied change. */

import { afterAll, beforeAll, expect, test } from 'vitest';
import { createCompany } from '../demo/company.ts';
import { type OutsideServices, startOutsideServices } from '../demo/outside-services.ts';
import { type Instance, startInstance } from './harness.ts';
import { partsOf } from './screen.ts';
import { signIn } from './sign-in.ts';

let outside: OutsideServices;
let instance: Instance;

beforeAll(async () => {
  outside = await startOutsideServices({
    company: createCompany({ days: 40 }),
    hasNoKeys: true,
  });
  instance = await startInstance({ environment: outside.variables });
});
afterAll(async () => {
  await instance?.stop();
  await outside?.close();
});

const { main, button } = partsOf(() => instance.page);

test('each screen leads on to the next, in 15 clicks beside what is typed', async () => {
  const { page } = instance;
  const account = outside.secrets.find(({ provider }) => provider === 'app_store_connect');
  const { issuerId, keyId, vendorNumber } = account?.metadata ?? {};
  const dialog = page.getByRole('dialog');
  const clicked: string[] = ['Continue in your browser', 'Continue'];
  const press = async (name: string | RegExp) => {
    clicked.push(String(name));
    await button(name).first().click();
  };
  await signIn(instance);

  await press('Add an app');
  await press('Find my app');
  await dialog.getByRole('textbox').fill('tidewatch');
  await page.keyboard.press('Enter');
  await press('Add Tidewatch');

  await press('Connect App Store Connect');
  await page.getByLabel('Issuer ID').fill(String(issuerId));
  await page.getByLabel('Vendor number').fill(String(vendorNumber));
  await main()
    .locator('input[type=file]')
    .setInputFiles({
      name: `AuthKey_${keyId}.p8`,
      mimeType: 'application/octet-stream',
      buffer: Buffer.from(account?.value ?? ''),
    });
  await press('Save');
  await button('See the figures').waitFor();
  await press('Back');

  await press('Get started');
  await dialog.getByText('Tidewatch').waitFor();
  await press('Set up my co-founder');
  await button('Connect DataForSEO').waitFor();
  await press('Add a model key');
  await page.getByLabel('DeepSeek API key', { exact: true }).fill(outside.models.apiKey);
  await press('Save');
  await press('Run now');
  await press('Go to co-founder');
  await press('Approve');
  await main().getByText(/^Done/).waitFor();
  expect(clicked).toHaveLength(15);
  expect(instance.problems).toEqual([]);
});
