/** Link building: pages that could mention the project, and the letters to their owners. */

import { useState } from 'react';
import { SegmentedControl } from '#renderer/ui/controls.tsx';
import { SeoProjectGate } from '../workspace/project-gate.tsx';
import { Conversations } from './conversations.tsx';
import { Prospects } from './prospects.tsx';

const TABS = [
  { value: 'prospects', label: 'Prospects' },
  { value: 'threads', label: 'Conversations' },
] as const;

export function SeoOutreachPanel() {
  const [tab, setTab] = useState<'prospects' | 'threads'>('prospects');
  const tabs = (
    <SegmentedControl
      aria-label="Link building"
      options={TABS}
      value={tab}
      onValueChange={setTab}
    />
  );
  const Shown = tab === 'prospects' ? Prospects : Conversations;
  return <SeoProjectGate>{({ id }) => <Shown projectId={id} tabs={tabs} />}</SeoProjectGate>;
}
