import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import react from '@vitejs/plugin-react';
import { build, preview } from 'vite';

/** The page that shows the large board; its own first lines say what its address can ask for. */
export async function serveBoardPage(): Promise<{ address: string; close: () => Promise<void> }> {
  const root = join(import.meta.dirname, 'page');
  const outDir = await mkdtemp(join(tmpdir(), 'tarvexbrd-board-bench-'));
  const shared = { root, configFile: false, logLevel: 'error' } as const;
  await build({ ...shared, base: './', plugins: [react()], build: { outDir, emptyOutDir: true, target: 'chrome130' } });
  const server = await preview({ ...shared, build: { outDir }, preview: { port: 0, strictPort: false } });
  return {
    address: server.resolvedUrls?.local[0] ?? '',
    async close() {
      await server.close();
      await rm(outDir, { recursive: true, force: true });
    },
  };
}
