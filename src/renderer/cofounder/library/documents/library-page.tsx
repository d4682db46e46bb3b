/** The documents that the co-founder reads: what there is at the left, the open ones beside it. */

import { BookOpen } from 'lucide-react';
import { useEffect, useState } from 'react';
import { BUSINESS_CONTEXT_PATH, type ListedDocument } from '#common/api/documents.ts';
import { useSession } from '#renderer/data/session.ts';
import { useProductApps } from '#renderer/data/user-apps.ts';
import { Failure } from '#renderer/ui/failure.tsx';
import { Pane } from '#renderer/ui/layout/bar.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, Skeleton } from '#renderer/ui/states.tsx';
import {
  useDeleteDocument,
  useDocuments,
  useSeedDocuments,
  useUpdateDocumentMetadata,
} from '../../data/documents.ts';
import { useCofounderBreadcrumb } from '../../navigation.tsx';
import { DeletedDocuments } from './deleted-documents.tsx';
import { DocumentEditor } from './document-editor.tsx';
import { DocumentTree } from './document-tree.tsx';
import { findDraft } from './draft.ts';
import { NewDocumentButton } from './new-document.tsx';
import { TabStrip } from './tab-strip.tsx';
import { closeTab, openTab, useTabs } from './tabs.ts';

/** The link names a document to open. */
export function LibraryPage({ link }: { link?: { path?: string } }) {
  useCofounderBreadcrumb([{ label: 'Library' }]);
  const { userId } = useSession();
  const apps = useProductApps(userId).data ?? [];
  const list = useDocuments();
  const documents = list.data?.documents;
  useAskedDocument(documents, link);
  const tabs = useTabs();
  const update = useUpdateDocumentMetadata();
  const deletion = useDeletion();
  const isPending = (path: string) =>
    (update.isPending && update.variables.path === path) || deletion.pendingPath === path;
  return (
    <div className="flex h-full">
      <Pane side="left" title="Library" actions={<NewDocumentButton apps={apps} />}>
        <div className="grid gap-3 px-2 py-3">
          <Failure error={update.error} className="px-2" />
          <QueryView
            query={list}
            loading={<Placeholders />}
            failure="Couldn't load your documents"
            dense
          >
            {(reply) => (
              <DocumentTree
                documents={reply.documents}
                apps={apps}
                selectedPath={tabs.active}
                isPending={isPending}
                onSelect={openTab}
                onUpdateMeta={(path, patch) => update.mutate({ path, ...patch })}
                onRequestDelete={deletion.ask}
              />
            )}
          </QueryView>
          <DeletedDocuments />
        </div>
      </Pane>
      <section className="ui-fill flex-1">
        {tabs.active ? (
          <>
            <TabStrip
              tabs={tabs.paths.map((path) => ({
                path,
                document: documents?.find((one) => one.path === path),
              }))}
              activePath={tabs.active}
              onSelect={openTab}
              onClose={closeTab}
            />
            <DocumentEditor key={tabs.active} path={tabs.active} apps={apps} />
          </>
        ) : (
          <EmptyState
            tone="plain"
            icon={BookOpen}
            title="What your co-founder should know"
            description="Open a document at the left, or begin a new one. Your co-founder looks things up here before it answers."
          />
        )}
      </section>
      <ConfirmDialog
        isOpen={deletion.path !== null}
        onClose={() => deletion.ask(null)}
        title="Delete this document?"
        description={`Your co-founder no longer reads ${deletion.path}. You can bring it back from the foot of the list.`}
        run={deletion.confirm}
      />
    </div>
  );
}

const Placeholders = () => (
  <>
    <Skeleton className="h-7" />
    <Skeleton className="h-7" />
    <Skeleton className="h-7" />
  </>
);

/** Opens what the link names. A new library, and who asks for it, gets the founder's own documents. */
function useAskedDocument(
  documents: readonly ListedDocument[] | undefined,
  link: { path?: string } | undefined,
) {
  const { mutateAsync: seed } = useSeedDocuments();
  const isLoaded = documents !== undefined;
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is deleted later stays away
  useEffect(() => {
    if (!documents) return;
    const asked = link?.path;
    const isMissing =
      asked === BUSINESS_CONTEXT_PATH && documents.every(({ path }) => path !== asked);
    const open = () => asked && openTab(asked);
    if (documents.length > 0 && !isMissing) open();
    // The editor says why the document isn't there.
    else void seed({}).then(open, open);
  }, [isLoaded, link, seed]);
}

/** The owner confirms it first. */
function useDeletion() {
  const [path, setPath] = useState<string | null>(null);
  const deletion = useDeleteDocument();

  async function confirm() {
    if (path === null) return;
    const draft = findDraft(path);
    // A save that arrives later would bring the document back.
    await draft?.flush();
    await deletion.mutateAsync({ path });
    draft?.abandon();
    closeTab(path);
  }

  return {
    path,
    ask: setPath,
    confirm,
    pendingPath: deletion.isPending ? deletion.variables.path : null,
  };
}
