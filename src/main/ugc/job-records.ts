/** The records of what was asked of the generation models, and of the videos cut here. */

import { randomUUID } from 'node:crypto';
import { asText, type LooseRecord } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import type { MediaJobStatus, PublicMediaJob } from '#common/ugc.ts';
import type { PreparedMediaJob } from '#ugc/media-models/prepare.ts';
import { assetsOf, assetUrl } from './media-library/assets.ts';
import type { SequenceSpec } from './sequence-spec.ts';
import { textsIn, ugcDb } from './ugc-database.ts';

export type MediaJob = {
  id: string;
  kind: PublicMediaJob['kind'];
  modelId: string;
  endpoint: string;
  status: MediaJobStatus;
  /** As it is sent to the provider. */
  input: LooseRecord;
  /** Known once fal has taken the job: where to ask for it. */
  statusUrl: string | null;
  responseUrl: string | null;
  outputAssetIds: string[];
  folderId: string | null;
  personaId: string | null;
  /** An estimate until it is completed. */
  costUsd: number;
  error: string | null;
  source: string;
  /** `request` as it was prepared, and what the caller adds. */
  metadata: LooseRecord;
  createdAt: string;
  completedAt: string | null;
};

type JobPurpose = {
  folderId?: string | null;
  personaId?: string | null;
  source?: 'desktop' | 'studio' | 'persona';
  metadata?: LooseRecord;
};

const jobFrom = (row: Record<string, unknown>): MediaJob => ({
  id: String(row.id),
  kind: row.kind as MediaJob['kind'],
  modelId: String(row.model_id),
  endpoint: String(row.endpoint),
  status: row.status as MediaJobStatus,
  input: parseRecord(String(row.input_json)) ?? {},
  statusUrl: asText(row.provider_status_url),
  responseUrl: asText(row.provider_response_url),
  outputAssetIds: textsIn(row.output_asset_ids_json),
  folderId: asText(row.folder_id),
  personaId: asText(row.persona_id),
  costUsd: Number(row.cost_usd),
  error: asText(row.error),
  source: String(row.source),
  metadata: parseRecord(String(row.metadata_json)) ?? {},
  createdAt: String(row.created_at),
  completedAt: asText(row.completed_at),
});

export function getJob(id: string): MediaJob | null {
  const row = ugcDb().prepare('SELECT * FROM ugc_media_jobs WHERE id = ?').get(id);
  return row ? jobFrom(row) : null;
}

function insertJob(
  job: Pick<MediaJob, 'kind' | 'modelId' | 'endpoint' | 'status' | 'costUsd'> & { input: object },
  { folderId = null, personaId = null, source = 'desktop', metadata = {} }: JobPurpose,
): MediaJob {
  const { kind, modelId, endpoint, status, costUsd, input } = job;
  const row = ugcDb()
    .prepare(
      `INSERT INTO ugc_media_jobs
         (id, kind, model_id, endpoint, status, input_json, cost_usd, folder_id, persona_id, source,
          metadata_json, created_at, updated_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?12, ?12) RETURNING *`,
    )
    .get(
      ...([randomUUID(), kind, modelId, endpoint, status, JSON.stringify(input)] as const),
      ...([costUsd, folderId, personaId, source, JSON.stringify(metadata)] as const),
      new Date().toISOString(),
    );
  return jobFrom(row ?? {});
}

export function createJob(prepared: PreparedMediaJob, purpose: JobPurpose = {}): MediaJob {
  const { kind, model, input, costUsd, request } = prepared;
  return insertJob(
    { kind, modelId: model.id, endpoint: model.endpoint, status: 'queued', input, costUsd },
    { ...purpose, metadata: { ...purpose.metadata, request } },
  );
}

/** A video that was cut on this machine stands beside what the models made. */
export function recordRenderJob(
  spec: SequenceSpec,
  assetIds: string[],
  purpose: Omit<JobPurpose, 'source'>,
): MediaJob {
  const { id } = insertJob(
    {
      ...{ kind: 'render', modelId: 'sequence-render', endpoint: 'ffmpeg' },
      ...{ status: 'completed', input: spec, costUsd: 0 },
    },
    { ...purpose, source: 'studio' },
  );
  return updateJob(id, {
    output_asset_ids_json: JSON.stringify(assetIds),
    completed_at: new Date().toISOString(),
  });
}

type JobColumns = Partial<{
  status: MediaJobStatus;
  provider_request_id: string;
  provider_status_url: string;
  provider_response_url: string;
  output_asset_ids_json: string;
  cost_usd: number;
  error: string | null;
  metadata_json: string;
  completed_at: string;
}>;

export function updateJob(id: string, columns: JobColumns): MediaJob {
  const names = Object.keys(columns);
  const row = ugcDb()
    .prepare(
      `UPDATE ugc_media_jobs SET ${names.map((name) => `${name} = ?`).join(', ')}, updated_at = ?
       WHERE id = ? RETURNING *`,
    )
    .get(...Object.values(columns), new Date().toISOString(), id);
  return jobFrom(row ?? {});
}

const MOST_JOBS = 200;

/** The newest first. */
export const listJobs = ({
  personaId,
  purpose,
  limit,
}: {
  personaId: string | null;
  purpose: string | null;
  limit: number;
}): MediaJob[] =>
  ugcDb()
    .prepare(
      `SELECT * FROM ugc_media_jobs WHERE (?1 IS NULL OR persona_id = ?1)
         AND (?2 IS NULL OR metadata_json ->> 'purpose' = ?2)
       ORDER BY created_at DESC, rowid DESC LIMIT ?3`,
    )
    .all(personaId, purpose, Math.min(limit, MOST_JOBS))
    .map(jobFrom);

export const openJobIds = (): string[] =>
  ugcDb()
    .prepare(
      `SELECT id FROM ugc_media_jobs WHERE status IN ('queued', 'submitted', 'processing')
       ORDER BY created_at`,
    )
    .all()
    .map((row) => String(row.id));

export function publicJob(job: MediaJob): PublicMediaJob {
  const { id, kind, modelId, status, outputAssetIds, folderId, costUsd, error } = job;
  const { personaId, createdAt, completedAt } = job;
  const outputs = assetsOf(outputAssetIds);
  return {
    ...{ jobId: id, kind, modelId, status, folderId, costUsd, error },
    ...{ personaId, createdAt, completedAt },
    assetIds: outputs.map((asset) => asset.id),
    urls: outputs.map(assetUrl),
  };
}
