import './theme.css';
import { startPage } from './shell/app/start.tsx';
import { openLinksOutside } from './ui/outside-links.ts';

openLinksOutside((address) => window.orvantaDesktop?.openExternal?.(address));
await startPage();
