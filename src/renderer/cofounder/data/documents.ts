/** The owner's library, the company's profile, and changes to both that the co-founder suggests. */

import type {
  CofounderDocument,
  DocumentFields,
  DocumentInput,
  DocumentRevision,
  DocumentSummary,
} from '#cofounder/knowledge/document-rows.ts';
import type { LooseRecord } from '#common/loose-values.ts';
import { apiSend } from './calls.ts';
import { cofounderKeys } from './keys.ts';
import { useCofounderChange, useCofounderQuery, withParameters } from './requests.ts';

export const useDocuments = () =>
  useCofounderQuery<{ count: number; documents: DocumentSummary[] }>(
    [...cofounderKeys.documents, 'list'],
    '/documents',
  );

/** Loads again only after a change of a document: an open editor must keep its text. */
export const useDocument = (path?: string) =>
  useCofounderQuery<{ document: CofounderDocument | null; revisions: DocumentRevision[] }>(
    [...cofounderKeys.documents, 'one', path ?? ''],
    `/documents/content?path=${encodeURIComponent(path ?? '')}`,
    { enabled: Boolean(path), staleTime: Number.POSITIVE_INFINITY, refetchOnReconnect: false },
  );

export const useWriteDocument = () =>
  useCofounderChange(
    (document: DocumentInput) =>
      apiSend<{ document: CofounderDocument }>('PUT', '/documents', document),
    cofounderKeys.documents,
    cofounderKeys.companyPreview,
  );

export const useUpdateDocumentMetadata = () =>
  useCofounderChange(
    (metadata: DocumentFields & { path: string }) =>
      apiSend<{ document: CofounderDocument }>('PATCH', '/documents', metadata),
    cofounderKeys.documents,
    cofounderKeys.companyPreview,
  );

export const useDeleteDocument = () =>
  useCofounderChange(
    (path: string) => apiSend('DELETE', `/documents?path=${encodeURIComponent(path)}`),
    cofounderKeys.documents,
    cofounderKeys.companyPreview,
  );

export const useExtractCompanyProfile = () =>
  useCofounderChange(
    ({ appId = null }: { appId?: string | null }) =>
      apiSend<LooseRecord>('POST', '/company/extract', { appId }),
    cofounderKeys.company,
    cofounderKeys.patches,
  );

export const useKnowledgePatches = (status = 'pending', appId?: string) =>
  useCofounderQuery<{ patches: LooseRecord[]; count: number; pendingCount: number }>(
    [...cofounderKeys.patches, status, appId],
    withParameters('/knowledge-patches', { status, appId }),
    { staleTime: 30_000 },
  );

/** Refused as `PATCH_STALE` where the text has changed since, unless it is `force`d. */
export const useApplyKnowledgePatch = () =>
  useCofounderChange(
    ({ id, ...edit }: { id: string; value?: string; force?: boolean }) =>
      apiSend('POST', `/knowledge-patches/${id}/apply`, edit),
    cofounderKeys.patches,
    cofounderKeys.company,
    cofounderKeys.documents,
  );

export const useRejectKnowledgePatch = () =>
  useCofounderChange(
    ({ id }: { id: string }) => apiSend('POST', `/knowledge-patches/${id}/reject`),
    cofounderKeys.patches,
  );
