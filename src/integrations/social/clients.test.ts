import { expect, onTestFinished, test, vi } from 'vitest';
import { startLinkedIn } from '../../../demo/linkedin.ts';
import { linkedIn, linkedInText } from './linkedin.ts';
import { signedHeader } from './signature.ts';

vi.hoisted(() => vi.stubEnv('LINKEDIN_API_VERSION', '202405'));

test('a version that LinkedIn has ended gives way to a newer one', async () => {
  const service = await startLinkedIn();
  onTestFinished(() => service.close());
  for (const [name, value] of Object.entries(service.variables)) vi.stubEnv(name, value);
  const keys = { accessToken: service.accessToken };
  const profile = await linkedIn.readProfile(keys);
  const media = [new Blob(['a picture'], { type: 'image/png' })];
  await linkedIn.publish(keys, profile, { text: 'Still here', media });
  expect(service.posts).toMatchObject([{ text: 'Still here' }]);
});

test('a request is signed as in the example of the standard', () => {
  const request = {
    method: 'GET',
    address: 'http://photos.example.net/photos',
    query: { file: 'vacation.jpg', size: 'original' },
  };
  const keys = {
    apiKey: 'dpf43f3p2l4k3l03',
    apiSecret: 'kd94hf93k423kf44',
    accessToken: 'nnch734d00sl2jdk',
    accessTokenSecret: 'pfkkdhi9sl3r4s00',
  };
  const stamp = { nonce: 'kllo9940pd9333jh', seconds: 1191242096 };
  expect(signedHeader(request, keys, stamp)).toContain(
    'oauth_signature="tR3%2BTy81lMeYAr%2FFid0kMTYa%2FWM%3D"',
  );
});

test.each([
  { text: 'Out now (free)', sent: String.raw`Out now \(free\)` },
  { text: '#launch day, C# and a#b', sent: String.raw`#launch day, C\# and a\#b` },
  { text: String.raw`a\b_c`, sent: String.raw`a\\b\_c` },
])('"$text" stays whole on LinkedIn', ({ text, sent }) => {
  expect(linkedInText(text)).toBe(sent);
});
