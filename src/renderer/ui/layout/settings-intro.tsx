import { createContext, type ReactNode, use } from 'react';
import { cx } from '../cx.ts';

/** True inside a settings page that another screen embeds. */
export const SettingsEmbedded = createContext(false);

export const useSettingsEmbedded = (): boolean => use(SettingsEmbedded);

type SettingsTabIntroProps = {
  title: ReactNode;
  description?: ReactNode;
  className?: string;
  /** Shows it in an embedded page too. */
  force?: boolean;
};

export function SettingsTabIntro({
  title,
  description,
  className,
  force = false,
}: SettingsTabIntroProps) {
  if (useSettingsEmbedded() && !force) return null;
  return (
    <div className={cx('flex flex-col gap-1', className)}>
      <h2 className="text-title">{title}</h2>
      {description && <p className="max-w-prose text-muted">{description}</p>}
    </div>
  );
}
