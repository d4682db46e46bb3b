import type { PublicPersona } from '#common/ugc.ts';
import { cx } from '#renderer/ui/cx.ts';
import { Mannequin } from './mannequin.tsx';

type PersonaPortraitProps = {
  persona: Pick<PublicPersona, 'name' | 'coverUrl'>;
  className?: string;
};

export const PersonaPortrait = ({ persona, className }: PersonaPortraitProps) => (
  <span className={cx('block overflow-hidden bg-muted text-muted', className)}>
    {persona.coverUrl ? (
      <img src={persona.coverUrl} alt={persona.name} className="size-full object-cover" />
    ) : (
      <Mannequin className="size-full translate-y-[6%] scale-110 opacity-90" />
    )}
  </span>
);
