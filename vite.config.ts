import { resolve } from 'node:path';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';
import { firstScreenPreload } from './scripts/firstScreenPreload.ts';
import { inferenceRuntime } from './scripts/inferenceRuntime.ts';

const pages = resolve(import.meta.dirname, 'src/renderer');
const port = Number(process.env.TARVEXBRD_DEV_SERVER_PORT ?? 5173);

/** The built program sends the same: in-page workers share memory only with an isolated page. */
const isolation = {
  'Cross-Origin-Opener-Policy': 'same-origin',
  'Cross-Origin-Embedder-Policy': 'credentialless',
  'Cross-Origin-Resource-Policy': 'same-origin',
};

export default defineConfig({
  root: pages,
  // Relative addresses: the pages folder may lie anywhere below the program's own address.
  base: './',
  plugins: [react(), inferenceRuntime(), firstScreenPreload()],
  build: {
    outDir: resolve(import.meta.dirname, 'dist/pages'),
    emptyOutDir: true,
    target: 'chrome130',
    sourcemap: false,
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 8192,
    rolldownOptions: {
      input: ['index', 'splash', 'closePrompt'].map((page) => resolve(pages, `${page}.html`)),
      checks: { moduleLevelDirective: false },
      // Otherwise the sign-in screen would load everything that this file exports, such as number fields.
      treeshake: { moduleSideEffects: [{ test: /\/src\/renderer\/ui\/index\.ts$/, sideEffects: false }] },
    },
  },
  worker: { format: 'es' },
  server: {
    host: '127.0.0.1',
    port,
    strictPort: true,
    headers: isolation,
    fs: { allow: [import.meta.dirname] },
  },
  preview: { host: '127.0.0.1', port, headers: isolation },
});
