import type { ReactNode } from 'react';
import type { PublicPersona } from '#common/ugc.ts';
import { PersonaPortrait } from '../creator-lock/portrait.tsx';

type PersonaHeaderProps = { persona: PublicPersona; actions: ReactNode; children: ReactNode };

export const PersonaHeader = ({ persona, actions, children }: PersonaHeaderProps) => (
  <header className="flex flex-wrap items-start gap-4">
    <PersonaPortrait persona={persona} className="size-16 shrink-0 rounded-panel" />
    <div className="grid min-w-0 flex-1 gap-1">
      <h2 className="text-title font-semibold">{persona.name}</h2>
      {persona.bio && <p className="max-w-2xl text-muted">{persona.bio}</p>}
      {children}
    </div>
    <div className="flex gap-2">{actions}</div>
  </header>
);
