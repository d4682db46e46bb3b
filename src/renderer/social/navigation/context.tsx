/** Moves between the pages of the social area. */

import { type ComponentProps, createContext, type ReactNode, use, useMemo } from 'react';
import { desktop } from '#renderer/data/bridge.ts';
import { parseSocialMediaPath, type SocialNavTarget } from './paths.ts';

type SocialNav = {
  nav: SocialNavTarget;
  navigate: (target: SocialNavTarget) => void;
  /** Only reads the path; null outside the area. */
  hrefTo: (path: string) => SocialNavTarget | null;
  /** Ignores a path outside the area. */
  navigateHref: (path: string) => void;
};

const SocialMediaNavContext = createContext<SocialNav | null>(null);

type ProviderProps = {
  nav: SocialNavTarget;
  onNavigate: (target: SocialNavTarget) => void;
  children: ReactNode;
};

export function SocialMediaNavProvider({ nav, onNavigate, children }: ProviderProps) {
  const value = useMemo(
    () => ({
      nav,
      navigate: onNavigate,
      hrefTo: parseSocialMediaPath,
      navigateHref: (path: string) => {
        const target = parseSocialMediaPath(path);
        if (target) onNavigate(target);
      },
    }),
    [nav, onNavigate],
  );
  return <SocialMediaNavContext value={value}>{children}</SocialMediaNavContext>;
}

export function useSocialMediaNav(): SocialNav {
  const nav = use(SocialMediaNavContext);
  if (!nav) throw new Error('useSocialMediaNav must be used within SocialMediaNavProvider');
  return nav;
}

/** A button that leads to a page of the area, or to an address in the system's browser. */
export function SocialMediaLink({
  href,
  onClick,
  ...rest
}: ComponentProps<'button'> & { href: string }) {
  const nav = use(SocialMediaNavContext);
  const target = nav?.hrefTo(href);
  return (
    <button
      type="button"
      {...rest}
      onClick={(event) => {
        if (nav && target) nav.navigate(target);
        else {
          event.preventDefault();
          // What the system refuses to open stays closed.
          if (href.startsWith('http'))
            desktop()
              .openExternal(href)
              .catch(() => undefined);
        }
        onClick?.(event);
      }}
    />
  );
}
