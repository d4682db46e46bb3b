/** What the owner says about the company and each app: the facts that every answer rests on. */

import type { AppProfile } from '#common/company-profile.ts';
import { AppPicker } from '#renderer/data/app-labels.tsx';
import { useSession } from '#renderer/data/session.ts';
import { useProductApps } from '#renderer/data/user-apps.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Skeleton } from '#renderer/ui/states.tsx';
import { KnowledgePatchReview } from '../../briefings/knowledge-patch-review.tsx';
import { useChosenApp } from '../../chosen-app.ts';
import {
  useCompanyProfile,
  useConfirmCompanyProfile,
  useExtractCompanyProfile,
  useUpdateAppProfile,
  useUpdateCompanyProfile,
} from '../../data/company.ts';
import { useCofounderNav } from '../../navigation.tsx';
import { BusinessContextSource, ExtractionResult } from './context-source.tsx';
import { APP_FORM, COMPANY_BRAND, COMPANY_FACTS, COMPANY_RULES } from './profile-fields.ts';
import { ProfilePanel } from './profile-panel.tsx';

const COMPANY_PANELS = [
  {
    title: 'Company',
    description: 'Your co-founder reads this before every answer and briefing.',
    fields: COMPANY_FACTS,
  },
  {
    title: 'Rules',
    description: 'What your co-founder must never do or propose, whatever else it learns.',
    fields: COMPANY_RULES,
  },
  {
    title: 'Brand and customers',
    description: 'How you speak, and to whom.',
    fields: COMPANY_BRAND,
  },
];

export function BusinessTab() {
  const { hasPage } = useCofounderNav();
  const { userId } = useSession();
  const apps = useProductApps(userId).data ?? [];
  const [appId, setAppId] = useChosenApp(apps);
  const profiles = useCompanyProfile();
  const extraction = useExtractCompanyProfile();
  const updateCompany = useUpdateCompanyProfile();
  const updateApp = useUpdateAppProfile();
  return (
    <div className="grid gap-4">
      <KnowledgePatchReview appId={appId} />
      {hasPage('library') && (
        <BusinessContextSource
          onExtractFields={() => extraction.mutate({ appId })}
          isExtracting={extraction.isPending}
        />
      )}
      <ExtractionResult
        result={extraction.data}
        error={extraction.error}
        onDismiss={extraction.reset}
      />
      <QueryView
        query={profiles}
        loading={<Skeleton className="h-96 rounded-panel" />}
        failure="Couldn't load what you have written about the business"
      >
        {({ company, appProfiles, needsReview }) => (
          <>
            {needsReview && <DraftNotice appProfiles={appProfiles} />}
            {COMPANY_PANELS.map((panel) => (
              <ProfilePanel
                key={panel.title}
                id="company"
                {...panel}
                profile={company}
                save={updateCompany.mutateAsync}
              />
            ))}
            {appId && (
              <ProfilePanel
                key={appId}
                id={appId}
                title="App"
                description="What holds for this app alone."
                action={<AppPicker apps={apps} value={appId} onChange={setAppId} />}
                fields={APP_FORM}
                profile={appProfiles.find((one) => one.appId === appId) ?? null}
                save={(changes) => updateApp.mutateAsync({ ...changes, appId })}
              />
            )}
          </>
        )}
      </QueryView>
    </div>
  );
}

function DraftNotice({ appProfiles }: { appProfiles: readonly AppProfile[] }) {
  const { mutate, isPending, error } = useConfirmCompanyProfile();
  const drafts = appProfiles.filter(({ confirmedAt }) => !confirmedAt);
  return (
    <Panel tone="info" padding="sm" className="flex flex-wrap items-center gap-3">
      <p className="min-w-60 flex-1">
        Some fields are drafts that your co-founder filled in. Until you confirm them it takes them
        for a guess.
        <Failure error={error} className="block" />
      </p>
      <Button
        variant="outline"
        size="sm"
        isBusy={isPending}
        onClick={() => mutate({ appIds: drafts.map(({ appId }) => appId) })}
      >
        Confirm all
      </Button>
    </Panel>
  );
}
