import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import '../theme.css';
import { openLinksOutside } from '#renderer/ui/outside-links.ts';
import { TooltipProvider } from '#renderer/ui/overlays/tooltip.tsx';
import { KitPage } from './kit-page.tsx';

openLinksOutside((address) => window.orvantaDesktop?.openExternal(address));

const root = document.getElementById('root');
if (!root) throw new Error('The page has no #root element.');
createRoot(root).render(
  <StrictMode>
    <QueryClientProvider client={new QueryClient()}>
      <TooltipProvider>
        <KitPage />
      </TooltipProvider>
    </QueryClientProvider>
  </StrictMode>,
);
