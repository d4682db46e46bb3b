import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import '../theme.css';
import { TooltipProvider } from '../ui/overlays/tooltip.tsx';
import { KitPage } from './kit-page.tsx';

const root = document.getElementById('root');
if (!root) throw new Error('The page has no #root element.');
createRoot(root).render(
  <StrictMode>
    <TooltipProvider>
      <KitPage />
    </TooltipProvider>
  </StrictMode>,
);
