import path from 'node:path';
import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

const root = path.join(import.meta.dirname, 'src', 'renderer');

/**
 * The pages. The page server forbids inline scripts, `eval` and `data:` fonts, so nothing is inlined
 * and no polyfill is injected. In development `/kit` (kit.html) shows the UI kit; it isn't built.
 */
export default defineConfig({
  root,
  base: '/',
  plugins: [react(), tailwindcss()],
  server: { fs: { allow: [import.meta.dirname] } },
  cacheDir: path.join(import.meta.dirname, 'node_modules', '.vite'),
  build: {
    outDir: path.join(import.meta.dirname, 'dist', 'pages'),
    emptyOutDir: true,
    target: 'esnext',
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    rolldownOptions: {
      input: path.join(root, 'index.html'),
      // What every start loads comes in one file: dozens of small ones take the window twice as long.
      output: { codeSplitting: { groups: [{ name: 'start', tags: ['$initial'] }] } },
    },
  },
});
