import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import react from '@vitejs/plugin-react';
import { build, preview } from 'vite';

const BOARD_PAGE = join(import.meta.dirname, 'page');

/**
 * Builds and serves a benchmark page, by default the large board. The first lines of each page describe its URL
 * parameters.
 */
export async function serveBoardPage(root = BOARD_PAGE): Promise<{ address: string; close: () => Promise<void> }> {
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
