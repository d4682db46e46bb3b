import { useState } from 'react';
import { counted } from '#common/counted.ts';
import type { SeoProject } from '#common/seo.ts';
import { Button, Checkbox, Label } from '#renderer/ui/controls.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { DialogAnswers } from '#renderer/ui/overlays/dialog-answers.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { useSeoCompetitors } from '../data/competitors.ts';
import { useTrackSeedKeywords } from '../data/keywords.ts';
import { SeoActionError } from '../workspace/notices.tsx';
import type { Selection } from './keyword-table.tsx';

/** "harbortides.com" is searched for as "harbortides". */
const nameOf = (domain: string) => domain.split('.').at(-2) ?? domain;

/** What people type who already know a competitor. */
const seedKeywords = (name: string, competitors: readonly string[]): string[] =>
  competitors.flatMap((competitor) => [
    `${competitor} alternative`,
    `${name.trim().toLowerCase()} vs ${competitor}`,
  ]);

/** There is a service behind it only in the cloud. */
export function SeedKeywordsButton({ project }: { project: SeoProject }) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <Button variant="outline" size="sm" onClick={() => setIsOpen(true)}>
        Seed alternative / vs keywords
      </Button>
      <Dialog open={isOpen} onOpenChange={setIsOpen}>
        <DialogContent>
          <DialogHeader>
            <DialogTitle>Seed keywords</DialogTitle>
            <DialogDescription>
              People who look for an alternative to a competitor are looking for you.
            </DialogDescription>
          </DialogHeader>
          {isOpen && <SeedList project={project} onClose={() => setIsOpen(false)} />}
        </DialogContent>
      </Dialog>
    </>
  );
}

const MOST_COMPETITORS = 10;

function SeedList({ project, onClose }: { project: SeoProject; onClose: () => void }) {
  const query = useSeoCompetitors(project.id);
  const [left, setLeft] = useState<Selection>(new Set());
  const tracking = useTrackSeedKeywords();
  return (
    <QueryView
      query={query}
      dense
      isEmpty={({ length }) => length === 0}
      empty={
        <p className="text-muted">Add a competitor first: the keywords are made of its name.</p>
      }
    >
      {(competitors) => {
        const names = competitors.slice(0, MOST_COMPETITORS).map(({ domain }) => nameOf(domain));
        const seeds = seedKeywords(project.name, names);
        const chosen = seeds.filter((seed) => !left.has(seed));
        return (
          <>
            <ul className="max-h-80 overflow-y-auto">
              {seeds.map((seed) => (
                <li key={seed} className="py-1">
                  <Label className="text-body font-normal">
                    <Checkbox
                      checked={!left.has(seed)}
                      onCheckedChange={() => setLeft(left.symmetricDifference(new Set([seed])))}
                    />
                    {seed}
                  </Label>
                </li>
              ))}
            </ul>
            <SeoActionError error={tracking.error} />
            <DialogAnswers
              isPending={tracking.isPending}
              disabled={chosen.length === 0}
              onConfirm={() =>
                tracking.mutate({ projectId: project.id, keywords: chosen }, { onSuccess: onClose })
              }
            >
              Track {counted(chosen.length, 'keyword')}
            </DialogAnswers>
          </>
        );
      }}
    </QueryView>
  );
}
