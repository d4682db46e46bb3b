import { Download, TextSearch } from 'lucide-react';
import { useState } from 'react';
import type { SeoProject } from '#common/seo.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { EmptyState } from '#renderer/ui/states.tsx';
import { useBootstrapSeoProject, useFirstImport, useIsImporting } from '../data/projects.ts';
import { usePrice } from '../prices.ts';
import { SeoActionError } from '../workspace/notices.tsx';
import { AddKeywordsDialog } from './add-keywords.tsx';

/** The two ways to a project's first keywords. */
export function NoKeywords({ project }: { project: SeoProject }) {
  const { id, websiteDomain } = project;
  const importing = useBootstrapSeoProject();
  const isImporting = useIsImporting(id);
  const first = useFirstImport(id);
  const [isAdding, setIsAdding] = useState(false);
  const price = usePrice('import');
  return (
    <>
      <EmptyState
        tone="plain"
        icon={TextSearch}
        title="No keywords yet"
        description={
          websiteDomain
            ? `Import the searches for which ${websiteDomain} already ranks, or add those that matter to you.`
            : 'Add the searches in which people should find you.'
        }
        footer={(importing.data?.bootstrap ?? first)?.message}
        action={
          <>
            {websiteDomain && (
              <Button
                size="sm"
                title={price}
                isBusy={isImporting}
                onClick={() => importing.mutate({ id })}
              >
                <Download aria-hidden />
                Import from your site
              </Button>
            )}
            <Button
              size="sm"
              variant={websiteDomain ? 'outline' : 'default'}
              onClick={() => setIsAdding(true)}
            >
              Add keywords
            </Button>
          </>
        }
      />
      <SeoActionError error={importing.error} className="mx-auto mb-6 max-w-2xl" />
      <AddKeywordsDialog projectId={id} open={isAdding} onOpenChange={setIsAdding} />
    </>
  );
}
