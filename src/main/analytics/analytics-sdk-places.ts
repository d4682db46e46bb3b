import type { AnalyticsSdkPlaces } from '#bridge/application.ts';

export function analyticsSdkPlaces(environment: NodeJS.ProcessEnv): AnalyticsSdkPlaces {
  const value = (name: string) => environment[name]?.trim().replace(/\/+$/, '') ?? '';
  return {
    swiftRepository: value('ORVANTA_SDK_SWIFT_URL'),
    mavenRepository: value('ORVANTA_SDK_MAVEN_URL'),
    mavenGroup: value('ORVANTA_SDK_MAVEN_GROUP'),
    documentation: value('ORVANTA_DOCS_URL'),
  };
}
