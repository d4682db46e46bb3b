/**
 * The look of the pages that the user's own browser shows during a sign-in: that of the application, with
 * its typeface and its mark inside the page.
 */

import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import path from 'node:path';

type PageLook = {
  style: string;
  /** The address of the mark. */
  logo: string;
};

const TYPEFACE = '@fontsource-variable/inter/files/inter-latin-wght-normal.woff2';
const LOGO = path.join(import.meta.dirname, 'assets', 'orvanta-logo.png');

let look: Promise<PageLook> | null = null;

export function browserPageLook(): Promise<PageLook> {
  look ??= read();
  return look;
}

async function read(): Promise<PageLook> {
  const { resolve } = createRequire(import.meta.url);
  const [typeface, logo] = await Promise.all([
    dataAddress(resolve(TYPEFACE), 'font/woff2'),
    dataAddress(LOGO, 'image/png'),
  ]);
  return { logo, style: styleWith(typeface) };
}

async function dataAddress(file: string, type: string): Promise<string> {
  return `data:${type};base64,${(await readFile(file)).toString('base64')}`;
}

const styleWith = (typeface: string) => `
  @font-face { font-family: Inter; font-weight: 100 900; src: url(${typeface}) format('woff2'); }
  :root { color-scheme: dark; font: 13px/20px Inter, system-ui, sans-serif; }
  body { display: grid; place-items: center; min-height: 100vh; margin: 0; background: #030304; color: #ececf0; }
  main { box-sizing: border-box; width: 360px; max-width: calc(100vw - 48px); padding: 32px;
    border: 1px solid #212127; border-radius: 14px; background: #0b0b0e; }
  img { display: block; height: 28px; margin-bottom: 24px; }
  h1 { margin: 0 0 4px; font-size: 15px; font-weight: 600; letter-spacing: -0.01em; }
  p { margin: 0; color: #a1a1ac; }
  [role=alert] { margin-top: 12px; color: #ff6f6f; }
  form { display: grid; gap: 16px; margin-top: 24px; }
  label { display: grid; gap: 6px; font-weight: 500; }
  input { box-sizing: border-box; width: 100%; height: 32px; padding: 0 10px; border: 1px solid #3f3f46;
    border-radius: 6px; background: #0b0b0e; color: #ececf0; font: inherit; font-weight: 400; }
  input:focus-visible, button:focus-visible { outline: 2px solid #5aa9ff; outline-offset: 1px; }
  button { height: 32px; border: 0; border-radius: 6px; background: #ececf0; color: #0b0b0e;
    font: inherit; font-weight: 500; cursor: pointer; }`;
