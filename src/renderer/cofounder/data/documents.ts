import { documentRoutes } from '#common/api/documents.ts';
import { ApiError } from '#renderer/data/api/error.ts';
import { callCofounder } from './calls.ts';
import { cofounderKeys } from './keys.ts';
import { useCofounderChange, useCofounderQuery, useShownChange } from './requests.ts';

export const useDocuments = () =>
  useCofounderQuery(cofounderKeys.documents, documentRoutes.listDocuments, {});

/** Those that can be brought back. */
export const useDeletedDocuments = () =>
  useCofounderQuery(cofounderKeys.documents, documentRoutes.listDocuments, { deleted: true });

/** Loaded anew by each editor: agents write documents too. */
export const useDocument = (path: string) =>
  useCofounderQuery(
    cofounderKeys.documents,
    documentRoutes.getDocument,
    { path },
    { staleTime: Number.POSITIVE_INFINITY, gcTime: 0 },
  );

export const useWriteDocument = () =>
  useCofounderChange(callCofounder(documentRoutes.writeDocument), cofounderKeys.documents);

/** Answers the document that is there already, if there is one: writing would empty it. */
async function createDocument({ path, appId }: { path: string; appId: string | null }) {
  try {
    return await callCofounder(documentRoutes.getDocument)({ path });
  } catch (error) {
    if (!(error instanceof ApiError && error.status === 404)) throw error;
    return callCofounder(documentRoutes.writeDocument)({ path, appId, content: '' });
  }
}

export const useCreateDocument = () => useShownChange(createDocument, cofounderKeys.documents);

/** Writes the founder's own documents where they are missing. */
export const useSeedDocuments = () =>
  useShownChange(callCofounder(documentRoutes.seedDocuments), cofounderKeys.documents);

export const useUpdateDocumentMetadata = () =>
  useShownChange(callCofounder(documentRoutes.updateDocumentMetadata), cofounderKeys.documents);

export const useDeleteDocument = () =>
  useShownChange(callCofounder(documentRoutes.deleteDocument), cofounderKeys.documents);

export const useRestoreDocument = () =>
  useShownChange(callCofounder(documentRoutes.restoreDocument), cofounderKeys.documents);
