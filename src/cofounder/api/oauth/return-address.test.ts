import { expect, test, vi } from 'vitest';
import { isReturnToAllowed } from './return-address.ts';

const LIST = [
  'https://app.example/dashboard/',
  'http://localhost',
  'ftp://files.example',
  'nothing',
];

test.each([
  [null, true],
  ['https://app.example/dashboard', true],
  ['https://APP.example:443/dashboard/settings', true],
  ['https://app.example/dashboards', false],
  ['https://app.example.evil.example/dashboard', false],
  ['https://app.example:8443/dashboard', false],
  ['http://app.example/dashboard', false],
  ['https://maya@app.example/dashboard', false],
  ['https://app.example/dashboard\\..', false],
  ['https://app.example/dash\tboard', false],
  ['ftp://files.example/', false],
  ['/dashboard', false],
  ['http://localhost:5173/anything', true],
])('a sign-in may lead back to %j: %s', (address, isAllowed) => {
  expect(isReturnToAllowed(address, LIST)).toBe(isAllowed);
});

test('a server in production leads nobody to a machine of their own', () => {
  vi.stubEnv('NODE_ENV', 'production');
  expect(isReturnToAllowed('http://localhost:5173/', [...LIST])).toBe(false);
  vi.unstubAllEnvs();
});
