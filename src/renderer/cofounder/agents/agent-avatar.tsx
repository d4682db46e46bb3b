import { cx } from '#renderer/ui/cx.ts';
import { AVATAR_BG, AVATAR_SHAPES, SIZE_CLASS } from './agent-catalog.tsx';

type SpecialistAgentAvatarProps = {
  agentId: string;
  /** The address of a picture, which takes the drawing's place. */
  src?: string | null | undefined;
  size?: keyof typeof SIZE_CLASS;
  className?: string;
};

export function SpecialistAgentAvatar({
  agentId,
  src,
  size = 'md',
  className,
}: SpecialistAgentAvatarProps) {
  const look = cx('block shrink-0 rounded-full', SIZE_CLASS[size], className);
  if (src)
    return <img src={src} alt="" className={cx('border border-border object-cover', look)} />;
  return (
    <span aria-hidden className={look} style={{ background: AVATAR_BG[agentId] }}>
      <svg viewBox="0 0 40 40" fill="none" className="size-full text-foreground">
        <title>{agentId}</title>
        {AVATAR_SHAPES[agentId]}
      </svg>
    </span>
  );
}
