/**
 * Takes a picture of a page of the application.
 *
 *   node e2e/look.ts PATH NAME    such as: node e2e/look.ts /kit kit
 */

import { startInstance } from './harness.ts';

const [place = '/', name = 'page'] = process.argv.slice(2);
const instance = await startInstance({ development: true });
try {
  await instance.page.goto(new URL(place, instance.address).href, { waitUntil: 'networkidle' });
  console.log(await instance.picture(name));
} finally {
  for (const problem of instance.problems) console.log(problem);
  console.log(instance.output());
  await instance.stop();
}
