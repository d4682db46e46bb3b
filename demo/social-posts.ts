/** The owner's accounts on X and LinkedIn, pictures for posts, and the posts around today. */

import { Resvg } from '@resvg/resvg-js';
import { createClient } from '@supabase/supabase-js';
import { type HostedService, sessionStorageKey } from '#bridge/hosted-service.ts';
import type { SocialAccount, SocialMediaAsset } from '#common/social.ts';
import type { SocialCredentials } from '#common/social-credentials.ts';
import { DAY_MS, HOUR_MS } from '#common/times.ts';
import type { Company, CompanyApp } from './company.ts';

type Planned = {
  text: string;
  status: 'draft' | 'pending' | 'published' | 'failed';
  /** From today's noon; null for a draft without a time. */
  hours: number | null;
  platforms: readonly (keyof SocialCredentials)[];
  /** How many of the pictures it shows. */
  pictures: number;
  error?: string;
};

const POSTS: readonly Planned[] = [
  {
    text: 'Spring tides this weekend: the lowest water of the season. Tidewatch now tells you an hour ahead.',
    status: 'published',
    hours: -50,
    platforms: ['twitter', 'linkedin'],
    pictures: 1,
  },
  {
    text: 'We read every review. The most asked-for thing in Pocket Orchard, a watering calendar, ships next week.',
    status: 'published',
    hours: -26,
    platforms: ['twitter'],
    pictures: 0,
  },
  {
    text: 'What we learned from a year of running three small apps: talk to ten users a month.',
    status: 'failed',
    hours: -22,
    platforms: ['linkedin'],
    pictures: 0,
    error: 'LinkedIn did not answer in time. Try again later.',
  },
  {
    text: 'Lantern Notes 4 is here: find any note by what it is about, not by what you called it.',
    status: 'pending',
    hours: 21,
    platforms: ['twitter', 'linkedin'],
    pictures: 2,
  },
  {
    text: 'Surfers: swell and wind side by side, in one widget.',
    status: 'pending',
    hours: 46,
    platforms: ['twitter'],
    pictures: 0,
  },
  {
    text: 'Three ways to keep a fern alive in winter',
    status: 'draft',
    hours: null,
    platforms: [],
    pictures: 3,
  },
];

/** Sky, sun and hills. */
export const landscape = (
  hue: number,
) => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1080 1920">
  <defs><linearGradient id="sky" x2="0" y2="1">
    <stop stop-color="hsl(${hue} 60% 30%)"/><stop offset="1" stop-color="hsl(${hue + 40} 80% 70%)"/>
  </linearGradient></defs>
  <rect width="1080" height="1920" fill="url(#sky)"/>
  <circle cx="760" cy="880" r="150" fill="hsl(${hue + 60} 95% 82%)"/>
  <path d="M0 1250Q300 1090 560 1240T1080 1180V1920H0z" fill="hsl(${hue} 50% 34%)"/>
  <path d="M0 1460Q340 1310 640 1450T1080 1400V1920H0z" fill="hsl(${hue} 55% 22%)"/>
</svg>`;

export function pictureFile(name: string, hue: number): File {
  const image = new Resvg(landscape(hue), { fitTo: { mode: 'width', value: 540 } }).render();
  return new File([new Uint8Array(image.asPng())], `${name}.png`, { type: 'image/png' });
}

export async function fillSocialPosts(
  hostedService: HostedService,
  company: Pick<Company, 'ownerEmail' | 'apps' | 'posts'>,
  keys: SocialCredentials,
): Promise<void> {
  const { createAuthStorage } = await import('#main/account/auth-storage.ts');
  const session = await createAuthStorage().authStorageGet(sessionStorageKey(hostedService));
  const headers = { Authorization: `Bearer ${JSON.parse(session ?? '{}').access_token}` };
  const call = async <Answer>(path: string, request: RequestInit): Promise<Answer> => {
    const reply = await fetch(hostedService.coreApi + path, {
      method: 'POST',
      ...request,
      headers: { ...headers, ...request.headers },
    });
    if (!reply.ok) throw new Error(`${path} answered ${await reply.text()}`);
    return ((await reply.json()) as { data: Answer }).data;
  };

  const accountIds = new Map<string, string>();
  for (const [platform, credentials] of Object.entries(keys)) {
    const { id } = await call<SocialAccount>('/connect/social/accounts', {
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ platform, credentials }),
    });
    accountIds.set(platform, id);
  }
  const assets: SocialMediaAsset[] = [];
  for (const [index, name] of ['Low water', 'Orchard', 'Evening notes'].entries()) {
    const body = new FormData();
    body.set('file', pictureFile(name, 200 + index * 70));
    assets.push(await call('/social/media/upload', { body }));
  }

  // Written as they are afterwards: nobody could send a post yesterday.
  const database = createClient(hostedService.databaseUrl, hostedService.databaseKey, {
    global: { headers },
  });
  const noon = new Date().setHours(12, 0, 0, 0);
  const planned = [...POSTS, ...company.apps.flatMap((app) => postsOf(app, company.posts))];
  const written = planned.map(({ text, status, hours, platforms, pictures, error = null }) => {
    const time = hours === null ? null : new Date(noon + hours * HOUR_MS).toISOString();
    const post = {
      id: crypto.randomUUID(),
      owner_email: company.ownerEmail,
      content: text,
      status,
      scheduled_for: time,
      media_ids: assets.slice(0, pictures).map(({ id }) => id),
      created_at: new Date(noon - 3 * DAY_MS + Math.min(hours ?? 0, 47) * HOUR_MS).toISOString(),
    };
    const destinations = platforms.map((platform) => ({
      post_id: post.id,
      account_id: accountIds.get(platform),
      platform,
      status,
      published_at: status === 'published' ? time : null,
      error,
    }));
    return { post, destinations };
  });
  for (const [table, rows] of [
    ['social_media_posts', written.map(({ post }) => post)],
    ['social_media_platform_posts', written.flatMap(({ destinations }) => destinations)],
  ] as const) {
    for (let from = 0; from < rows.length; from += 500) {
      const saved = await database
        .from(table)
        .insert<never>(rows.slice(from, from + 500) as never[]);
      if (saved.error) throw saved.error;
    }
  }
}

const SUBJECTS = ['is here', 'has a new widget', 'was made by two people', 'now works offline'];

/** One every ten days, from two weeks ahead back into the past; a day has those of a tenth of the apps. */
const postsOf = ({ name, index }: CompanyApp, count: number): Planned[] =>
  Array.from({ length: count }, (_, place) => {
    const hours = (14 - place * 10 - (index % 10)) * 24 + (index % 12);
    const isFailed = hours < 0 && (index + place) % 40 === 0;
    return {
      text: `${name} ${SUBJECTS[place % SUBJECTS.length]}. What would you change about it?`,
      status: hours > 0 ? 'pending' : isFailed ? 'failed' : 'published',
      hours,
      platforms: place % 2 === 0 ? ['twitter'] : ['twitter', 'linkedin'],
      pictures: place % 4,
      ...(isFailed && { error: 'LinkedIn did not answer in time. Try again later.' }),
    };
  });
