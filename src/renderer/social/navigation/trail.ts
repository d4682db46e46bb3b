import { useEffect } from 'react';
import { useSetBreadcrumb } from '#renderer/ui/layout/breadcrumb.ts';
import { useSocialMediaNav } from './context.tsx';
import { SOCIAL_MEDIA_HREF } from './paths.ts';

/** The page's name in the window's bar, behind the page that it goes back to. */
export function useSocialTrail(
  label: string,
  backHref = SOCIAL_MEDIA_HREF,
  backLabel = 'Social Media',
): void {
  const { navigateHref } = useSocialMediaNav();
  const setBreadcrumb = useSetBreadcrumb();
  useEffect(() => {
    setBreadcrumb([{ label: backLabel, onClick: () => navigateHref(backHref) }, { label }]);
    return () => setBreadcrumb(null);
  }, [label, backHref, backLabel, navigateHref, setBreadcrumb]);
}
