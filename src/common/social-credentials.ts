/** Keys that the owner made at a platform, for a machine without the hosted service. */
export type SocialCredentials = {
  twitter: {
    apiKey: string;
    apiSecret: string;
    accessToken: string;
    accessTokenSecret: string;
  };
  linkedin: { accessToken: string };
};

/** A platform that the machine itself can reach. */
export type OwnKeyPlatform = keyof SocialCredentials;

/** In the order of their forms. */
export const SOCIAL_KEY_FIELDS: {
  readonly [Platform in OwnKeyPlatform]: readonly {
    name: keyof SocialCredentials[Platform] & string;
    label: string;
  }[];
} = {
  twitter: [
    { name: 'apiKey', label: 'API key' },
    { name: 'apiSecret', label: 'API key secret' },
    { name: 'accessToken', label: 'Access token' },
    { name: 'accessTokenSecret', label: 'Access token secret' },
  ],
  linkedin: [{ name: 'accessToken', label: 'Access token' }],
};

export const isOwnKeyPlatform = (platform: string): platform is OwnKeyPlatform =>
  Object.hasOwn(SOCIAL_KEY_FIELDS, platform);
