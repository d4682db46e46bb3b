/** Where in the studio's area the user is. Its links are written as web paths, like those of other areas. */

import { type ComponentProps, createContext, type ReactNode, use, useMemo } from 'react';
import { parseSocialMediaPath, type SocialNavTarget } from '#renderer/social/navigation/paths.ts';

export type UgcNavTarget = {
  section: 'creators' | 'studio' | 'studio-file';
  /** Of `creators`: the one that is shown first. */
  personaId?: string;
  /** Of `studio-file`. */
  fileId?: string;
  /** The Final edit whose first shot is shown. */
  editId?: string;
};

const UGC_PREFIX = '/dashboard/ugc';

export const UGC_CREATORS_HREF = `${UGC_PREFIX}/creators`;
export const creatorHref = (personaId: string): string =>
  `${UGC_CREATORS_HREF}?${new URLSearchParams({ persona: personaId })}`;
export const UGC_STUDIO_HREF = `${UGC_PREFIX}/studio`;
export const studioFileHref = (fileId: string, editId?: string): string =>
  `${UGC_STUDIO_HREF}/${encodeURIComponent(fileId)}${editId ? `?${new URLSearchParams({ edit: editId })}` : ''}`;

/** Null for a path that leads out of the area. */
export function parseUgcPath(path: string): UgcNavTarget | null {
  const [place = '', query] = path.split('?');
  if (place !== UGC_PREFIX && !place.startsWith(`${UGC_PREFIX}/`)) return null;
  const [segment, fileId] = place.slice(UGC_PREFIX.length + 1).split('/');
  const asked = new URLSearchParams(query);
  if (segment !== 'studio') {
    const personaId = asked.get('persona');
    return { section: 'creators', ...(personaId && { personaId }) };
  }
  if (!fileId) return { section: 'studio' };
  const editId = asked.get('edit');
  return {
    section: 'studio-file',
    fileId: decodeURIComponent(fileId),
    ...(editId && { editId }),
  };
}

type UgcNavigation = {
  nav: UgcNavTarget;
  navigate: (target: UgcNavTarget) => void;
  /** A path of neither this area nor the posts' leads nowhere. */
  navigateHref: (path: string) => void;
};

const UgcNavContext = createContext<UgcNavigation | null>(null);

type UgcNavProviderProps = {
  nav: UgcNavTarget;
  onNavigate: (target: UgcNavTarget) => void;
  onOpenSocialMedia?: (target: SocialNavTarget) => void;
  children: ReactNode;
};

export function UgcNavProvider({
  nav,
  onNavigate,
  onOpenSocialMedia,
  children,
}: UgcNavProviderProps) {
  const navigation = useMemo<UgcNavigation>(
    () => ({
      nav,
      navigate: onNavigate,
      navigateHref: (path) => {
        const target = parseUgcPath(path);
        if (target) return onNavigate(target);
        const post = parseSocialMediaPath(path);
        if (post) onOpenSocialMedia?.(post);
      },
    }),
    [nav, onNavigate, onOpenSocialMedia],
  );
  return <UgcNavContext value={navigation}>{children}</UgcNavContext>;
}

export function useUgcNav(): UgcNavigation {
  const navigation = use(UgcNavContext);
  if (!navigation) throw new Error('This page belongs into the studio’s area.');
  return navigation;
}

/** A link within the area, drawn as the plain button that it is. */
export function UgcLink({
  href,
  onClick,
  ...rest
}: Omit<ComponentProps<'button'>, 'type'> & { href: string }) {
  const navigation = use(UgcNavContext);
  return (
    <button
      type="button"
      {...rest}
      onClick={(event) => {
        navigation?.navigateHref(href);
        onClick?.(event);
      }}
    />
  );
}

type UgcHost = {
  /** Where the keys of fal and ElevenLabs are entered. */
  openUgcSettings?: () => void;
};

const UgcHostContext = createContext<UgcHost>({});

export const UgcHostProvider = UgcHostContext;

export const useUgcHost = (): UgcHost => use(UgcHostContext);
