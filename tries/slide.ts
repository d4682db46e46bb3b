import { startInstance } from '../e2e/harness.ts'; import { startOutsideServices } from '../demo/outside-services.ts'; import { createCompany } from '../demo/company.ts'; import { partsOf } from '../e2e/screen.ts'; import { sleep } from './common.ts';
const outside = await startOutsideServices({ company: createCompany({ days: 10 }), customersPerProject: 5 }); const i = await startInstance({ outside }); i.page.setDefaultTimeout(8000);
const { button, main } = partsOf(() => i.page);
try { await button('Social Media').click(); await main().getByText('Three ways to keep a fern alive').click(); await button('Edit slides').click(); await sleep(1500);
for (let n = 0; n < 4; n += 1) { const [c] = await Promise.all([i.page.waitForEvent('filechooser'), main().getByRole('button', { name: 'Add image' }).first().click()]); await c.setFiles('/work/h8/pictures/h8-ugc-many.png'); await sleep(2000); }
} catch (e) { console.log(String(e).slice(0, 300)); } await i.picture('h8-slide'); await i.stop(); await outside.close(); process.exit(0);
