/** Translations that run in the background of the hosted service. */

import { camelCased } from '#common/camel-cased.ts';
import type { TableRow } from '#common/database.ts';
import { supabase } from '#server/database/client.ts';

export type LocalizationJob = {
  id: string;
  /** Whoever serves a job compares it first. */
  ownerEmail: string;
  appAppleId: string;
  userAppId: string | null;
  sourceLocale: string | null;
  locales: string[];
  publish: boolean;
  status: 'queued' | 'processing' | 'completed' | 'failed';
  results: unknown;
  error: string | null;
  createdAt: string;
  updatedAt: string;
};

type NewJob = Pick<
  LocalizationJob,
  'ownerEmail' | 'appAppleId' | 'userAppId' | 'sourceLocale' | 'locales' | 'publish'
> & { jobId: string };

export async function createLocalizationJob(job: NewJob): Promise<void> {
  await supabase.from('localization_jobs').insert({
    id: job.jobId,
    owner_email: job.ownerEmail,
    app_apple_id: job.appAppleId,
    user_app_id: job.userAppId,
    source_locale: job.sourceLocale,
    locales: job.locales,
    publish: job.publish,
    status: 'queued',
  });
}

type Changes = Partial<Pick<TableRow<'localization_jobs'>, 'status' | 'results' | 'error'>>;

async function change(jobId: string, changes: Changes): Promise<void> {
  await supabase.from('localization_jobs').update(changes).eq('id', jobId);
}

export const markLocalizationJobProcessing = (jobId: string) =>
  change(jobId, { status: 'processing' });

export const markLocalizationJobCompleted = (jobId: string, results: unknown) =>
  change(jobId, { status: 'completed', results });

export const markLocalizationJobFailed = (jobId: string, error: string) =>
  change(jobId, { status: 'failed', error });

export async function getLocalizationJob(jobId: string): Promise<LocalizationJob | null> {
  const { data: row } = await supabase
    .from('localization_jobs')
    .select()
    .eq('id', jobId)
    .overrideTypes<Pick<LocalizationJob, 'status'>>()
    .maybeSingle();
  if (!row) return null;
  return {
    ...camelCased(row),
    locales: row.locales ?? [],
    publish: row.publish ?? false,
  };
}
