import './theme.css';
import { startPage } from '#renderer/app/start.tsx';
import { desktop } from '#renderer/data/bridge.ts';
import { openLinksOutside } from '#renderer/ui/outside-links.ts';

openLinksOutside((address) => desktop().openExternal(address));
// Awaited here, it would wait for screens that wait for this file.
void startPage();
