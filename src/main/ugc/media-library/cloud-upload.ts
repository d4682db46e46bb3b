import { openAsBlob } from 'node:fs';
import type { HostedService } from '#bridge/hosted-service.ts';
import { asText, fieldsOf } from '#common/loose-values.ts';
import type { HostedApi } from '#main/account/hosted-api.ts';
import { requestJson } from '#node/request.ts';
import type { UgcDeps } from '../deps.ts';

const UPLOAD_MS = 10 * 60_000;

/** Copies a file into the hosted library, from which posts take theirs. */
export function cloudUploadTo(
  { coreApi }: HostedService,
  { authHeaders }: HostedApi,
): UgcDeps['cloudUpload'] {
  return async ({ filePath, fileName, mimeType, accessToken }) => {
    const form = new FormData();
    form.set('file', await openAsBlob(filePath, { type: mimeType }), fileName);
    const answer = await requestJson(
      { name: 'Orvanta', address: coreApi },
      '/social/media/upload',
      {
        method: 'POST',
        headers: () => authHeaders(accessToken),
        body: form,
        timeoutMs: UPLOAD_MS,
        toError: ({ status, message, body }) =>
          new Error(
            asText(fieldsOf(body?.error).message) ??
              (status === null ? message : `Upload failed (${status})`),
          ),
      },
    );
    const id = asText(fieldsOf(answer.data).id);
    if (!id) throw new Error('Upload failed: the library gave no id');
    return { id };
  };
}
