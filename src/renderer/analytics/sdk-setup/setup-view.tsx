/** How the app comes to be measured, and by which rules its figures are cut. */

import { useQuery } from '@tanstack/react-query';
import { ExternalLink } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { AnalyticsSdkPlaces } from '#bridge/application.ts';
import type { AppLink } from '#common/analytics.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { CodeBlock, CodeBlockCode, CodeBlockGroup } from '#renderer/ui/code-block.tsx';
import { Button } from '#renderer/ui/controls.tsx';
import { CopyButton } from '#renderer/ui/copy-button.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Section, ViewTabs } from '../view-kit.tsx';
import { type AppPlatform, offeredPlatforms, type SetupStep, setupGuide } from './guides.ts';
import { SettingsSection } from './settings-section.tsx';

type SetupViewProps = {
  appId: string;
  link: AppLink;
  /** Of the owner's server; null for the hosted service. */
  baseUrl: string | null;
  canManage: boolean;
  aside: ReactNode;
};

export function SetupView({ appId, link, baseUrl, canManage, aside }: SetupViewProps) {
  const places = useQuery({
    queryKey: ['analytics-sdk-places'],
    queryFn: () => desktop().getAnalyticsSdkPlaces(),
  });
  return (
    <div className="grid min-w-0 items-start gap-4 lg:grid-cols-[minmax(0,1fr)_20rem]">
      <div className="grid min-w-0 gap-4">
        <QueryView query={places}>
          {(known) => <Guide places={known} link={link} endpoint={baseUrl} />}
        </QueryView>
        <SettingsSection appId={appId} canManage={canManage} />
      </div>
      <div className="grid min-w-0 gap-4">{aside}</div>
    </div>
  );
}

type GuideProps = { places: AnalyticsSdkPlaces; link: AppLink; endpoint: string | null };

function Guide({ places, link, endpoint }: GuideProps) {
  const [platform, setPlatform] = useState<AppPlatform>('expo');
  const offered = offeredPlatforms(places);
  const page = offered.find(({ value }) => value === platform)?.page;
  const { intro, steps } = setupGuide(platform, { key: link.publishableKey, endpoint, places });
  return (
    <Section
      title="Add the SDK"
      description={intro}
      actions={
        places.documentation && (
          <Button asChild variant="ghost" size="xs">
            <a href={places.documentation + page}>
              Documentation
              <ExternalLink aria-hidden />
            </a>
          </Button>
        )
      }
      toolbar={
        <ViewTabs
          aria-label="App platform"
          value={platform}
          onValueChange={setPlatform}
          options={offered}
        />
      }
      bodyClassName="p-4"
    >
      <ol className="grid grid-cols-1 gap-6">
        {steps.map((step, place) => (
          <li key={step.title} className="grid grid-cols-1 gap-2">
            <div>
              <h4 className="font-medium">
                {place + 1}. {step.title}
              </h4>
              {step.note && <p className="text-label text-muted">{step.note}</p>}
            </div>
            <SetupCode {...step} />
          </li>
        ))}
      </ol>
    </Section>
  );
}

function SetupCode({ code, label, filename, language }: SetupStep) {
  return (
    <CodeBlock className="bg-muted/40">
      <CodeBlockGroup className="border-b border-border py-1 pr-1 pl-3">
        <span className="font-mono text-caption text-muted">{filename}</span>
        <CopyButton text={code} label={label} />
      </CodeBlockGroup>
      <CodeBlockCode code={code} language={language} />
    </CodeBlock>
  );
}
