import { documentRoutes as routes } from '#common/api/documents.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { ApiError } from '#renderer/data/api/error.ts';
import { useApiChange, useApiQuery } from '#renderer/data/api/hooks.ts';

export const useDocuments = () => useApiQuery(routes.listDocuments, {});

/** Those that can be brought back. */
export const useDeletedDocuments = () => useApiQuery(routes.listDocuments, { deleted: true });

/** Loaded anew by each editor: agents write documents too. */
export const useDocument = (path: string) =>
  useApiQuery(routes.getDocument, { path }, { staleTime: Number.POSITIVE_INFINITY, gcTime: 0 });

export const useWriteDocument = () => useApiChange(routes.writeDocument, routes);

/** Answers the document that is there already, if there is one: writing would empty it. */
async function createDocument({ path, appId }: { path: string; appId: string | null }) {
  try {
    return await callApi(routes.getDocument, { path });
  } catch (error) {
    if (!(error instanceof ApiError && error.status === 404)) throw error;
    return callApi(routes.writeDocument, { path, appId, content: '' });
  }
}

export const useCreateDocument = () => useApiChange(createDocument, routes);

/** Writes the founder's own documents where they are missing. */
export const useSeedDocuments = () => useApiChange(routes.seedDocuments, routes);

export const useUpdateDocumentMetadata = () => useApiChange(routes.updateDocumentMetadata, routes);

export const useDeleteDocument = () => useApiChange(routes.deleteDocument, routes);

export const useRestoreDocument = () => useApiChange(routes.restoreDocument, routes);
