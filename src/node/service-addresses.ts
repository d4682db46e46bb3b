/**
 * The names and addresses of all outside services. `ORVANTA_URL_<SERVICE>` replaces an address, such as
 * `ORVANTA_URL_APP_STORE_CONNECT=http://127.0.0.1:4101`: tests and the demo point the real clients at
 * made-up services that way. Child processes inherit these variables.
 */

const SERVICES = {
  'app-store-connect': {
    name: 'App Store Connect',
    address: 'https://api.appstoreconnect.apple.com',
  },
  'apple-ads': { name: 'Apple Ads', address: 'https://api.ads.apple.com' },
  'apple-id': { name: 'Apple', address: 'https://appleid.apple.com' },
  'app-store-lookup': { name: 'The App Store', address: 'https://itunes.apple.com' },
  'app-store-charts': {
    name: 'The App Store',
    address: 'https://rss.marketingtools.apple.com/api/v2',
  },
  'app-store-pages': { name: 'The App Store', address: 'https://apps.apple.com' },
  /** Artwork and screenshots; it serves them from many hosts below this one. */
  'app-store-images': { name: 'The App Store', address: 'https://mzstatic.com' },
  'app-store-suggestions': { name: 'The App Store', address: 'https://search.itunes.apple.com' },
  'apple-ad-repository': {
    name: 'Apple’s ad repository',
    address: 'https://adrepository.apple.com',
  },
  'meta-graph': { name: 'Meta', address: 'https://graph.facebook.com' },
  'meta-web': { name: 'Meta', address: 'https://www.facebook.com' },
  zernio: { name: 'The ads partner', address: 'https://zernio.com/api/v1' },
  'tiktok-business': { name: 'TikTok', address: 'https://business-api.tiktok.com' },
  'google-oauth': { name: 'Google', address: 'https://oauth2.googleapis.com' },
  'google-play-publisher': {
    name: 'Google Play',
    address: 'https://androidpublisher.googleapis.com',
  },
  'google-play-reporting': {
    name: 'Google Play',
    address: 'https://playdeveloperreporting.googleapis.com',
  },
  'google-storage': { name: 'Google Play', address: 'https://storage.googleapis.com' },
  'google-play-store': { name: 'Google Play', address: 'https://play.google.com' },
  'google-cloud-console': { name: 'Google Cloud', address: 'https://console.cloud.google.com' },
  revenuecat: { name: 'RevenueCat', address: 'https://api.revenuecat.com' },
  superwall: { name: 'Superwall', address: 'https://api.superwall.com' },
  'exchange-rates': { name: 'The exchange-rate service', address: 'https://api.frankfurter.dev' },
  openai: { name: 'OpenAI', address: 'https://api.openai.com' },
  anthropic: { name: 'Anthropic', address: 'https://api.anthropic.com' },
  google: { name: 'Google', address: 'https://generativelanguage.googleapis.com' },
  moonshot: { name: 'Moonshot', address: 'https://api.moonshot.ai' },
  deepseek: { name: 'DeepSeek', address: 'https://api.deepseek.com' },
  /** On the user's own machine. */
  ollama: { name: 'Ollama', address: 'http://127.0.0.1:11434' },
  dataforseo: { name: 'DataForSEO', address: 'https://api.dataforseo.com' },
  fal: { name: 'fal', address: 'https://queue.fal.run' },
  'fal-storage': { name: 'fal', address: 'https://rest.fal.ai' },
  elevenlabs: { name: 'ElevenLabs', address: 'https://api.elevenlabs.io' },
  exa: { name: 'Exa', address: 'https://api.exa.ai' },
  linear: { name: 'Linear', address: 'https://api.linear.app' },
  'linear-web': { name: 'Linear', address: 'https://linear.app' },
  github: { name: 'GitHub', address: 'https://api.github.com' },
  'github-web': { name: 'GitHub', address: 'https://github.com' },
  slack: { name: 'Slack', address: 'https://slack.com/api' },
  'slack-web': { name: 'Slack', address: 'https://slack.com' },
  notion: { name: 'Notion', address: 'https://api.notion.com/v1' },
  cursor: { name: 'Cursor', address: 'https://api.cursor.com' },
  telegram: { name: 'Telegram', address: 'https://api.telegram.org' },
  'telegram-web': { name: 'Telegram', address: 'https://t.me' },
  resend: { name: 'Resend', address: 'https://api.resend.com' },
  cloudflare: { name: 'Cloudflare', address: 'https://api.cloudflare.com/client/v4' },
  expo: { name: 'Expo', address: 'https://exp.host' },
  x: { name: 'X', address: 'https://api.x.com' },
  linkedin: { name: 'LinkedIn', address: 'https://api.linkedin.com' },
  'trigger-dev': { name: 'Trigger.dev', address: 'https://api.trigger.dev' },
} as const;

export type ServiceName = keyof typeof SERVICES;

const variableOf = (service: string) => `ORVANTA_URL_${service.toUpperCase().replaceAll('-', '_')}`;

/** As sentences name it. */
export const serviceName = (service: ServiceName): string => SERVICES[service].name;

/** The service's address without a trailing slash. */
export function serviceAddress(service: ServiceName): string {
  const replaced = process.env[variableOf(service)]?.trim();
  return (replaced || SERVICES[service].address).replace(/\/+$/, '');
}

/** Whether a made-up service answers there, which has no certificate. */
export const isReplacedAddress = (address: URL): boolean =>
  Object.keys(SERVICES).some(
    (service) => URL.parse(process.env[variableOf(service)] ?? '')?.origin === address.origin,
  );

/** The services that these variables leave at their real addresses. */
export const servicesWithout = (variables: Readonly<Record<string, string>>): ServiceName[] =>
  (Object.keys(SERVICES) as ServiceName[]).filter((service) => !(variableOf(service) in variables));

/** The variables that point every client of `services` at other addresses. */
export function addressVariables(
  services: Partial<Record<ServiceName, string>>,
): Record<string, string> {
  return Object.fromEntries(
    Object.entries(services).map(([service, address]) => [variableOf(service), address]),
  );
}
