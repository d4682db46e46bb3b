/**
 * The addresses of all outside services, in one place. `ORVANTA_URL_<SERVICE>` replaces one, such as
 * `ORVANTA_URL_APP_STORE_CONNECT=http://127.0.0.1:4101`: tests and the demo point the real clients at
 * made-up services that way. Child processes inherit these variables.
 */

const SERVICE_ADDRESSES = {
  'app-store-connect': 'https://api.appstoreconnect.apple.com',
  'apple-ads': 'https://api.searchads.apple.com',
  'apple-id': 'https://appleid.apple.com',
  'app-store-lookup': 'https://itunes.apple.com',
  'app-store-charts': 'https://rss.marketingtools.apple.com/api/v2',
  'apple-ad-repository': 'https://adrepository.apple.com',
  'google-oauth': 'https://oauth2.googleapis.com',
  'google-play-publisher': 'https://androidpublisher.googleapis.com',
  'google-play-reporting': 'https://playdeveloperreporting.googleapis.com',
  'google-storage': 'https://storage.googleapis.com',
  'google-cloud-console': 'https://console.cloud.google.com',
  revenuecat: 'https://api.revenuecat.com',
  'exchange-rates': 'https://open.er-api.com',
  'exchange-rates-history': 'https://api.frankfurter.dev',
  openai: 'https://api.openai.com',
  anthropic: 'https://api.anthropic.com',
  google: 'https://generativelanguage.googleapis.com',
  moonshot: 'https://api.moonshot.ai',
  deepseek: 'https://api.deepseek.com',
  exa: 'https://api.exa.ai',
  'trigger-dev': 'https://api.trigger.dev',
} as const;

export type ServiceName = keyof typeof SERVICE_ADDRESSES;

const variableOf = (service: string) => `ORVANTA_URL_${service.toUpperCase().replaceAll('-', '_')}`;

/** The service's address without a trailing slash. */
export function serviceAddress(service: ServiceName): string {
  const replaced = process.env[variableOf(service)]?.trim();
  return (replaced || SERVICE_ADDRESSES[service]).replace(/\/+$/, '');
}

/** The variables that point every client of `services` at other addresses. */
export function addressVariables(
  services: Partial<Record<ServiceName, string>>,
): Record<string, string> {
  return Object.fromEntries(
    Object.entries(services).map(([service, address]) => [variableOf(service), address]),
  );
}
