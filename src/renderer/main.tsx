import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import './theme.css';

const root = document.getElementById('root');
if (!root) throw new Error('The page has no #root element.');
createRoot(root).render(
  <StrictMode>
    <main className="grid min-h-screen place-items-center">
      <h1 className="text-title">Orvanta</h1>
    </main>
  </StrictMode>,
);
