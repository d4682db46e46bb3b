import { expect, test } from 'vitest';
import { linkedInText } from './linkedin.ts';
import { signedHeader } from './signature.ts';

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
