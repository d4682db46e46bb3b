import { ExternalLink } from 'lucide-react';
import { Button } from '#renderer/ui/controls.tsx';

/** Where a service hands out what a form asks for. */
export type ServicePage = { name: string; address: string };

export const OpenPage = ({ page: { name, address } }: { page: ServicePage }) => (
  <Button asChild variant="link" size="xs" className="px-0">
    <a href={address} target="_blank" rel="noreferrer">
      Open {name}
      <ExternalLink aria-hidden />
    </a>
  </Button>
);
