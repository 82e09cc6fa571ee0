/**
 * Copies the files of the inference runtime into "ort-wasm/" next to the pages. The runtime loads them when it starts
 * its threads.
 */
import { createReadStream } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type { Plugin } from 'vite';

const PACKAGE = resolve(import.meta.dirname, '../node_modules/onnxruntime-web/dist');
const FOLDER = 'ort-wasm';
const TYPES = { 'ort-wasm-simd-threaded.mjs': 'text/javascript', 'ort-wasm-simd-threaded.wasm': 'application/wasm' };

export function inferenceRuntime(): Plugin {
  return {
    name: 'inference-runtime',
    config: () => ({
      resolve: {
        // The package's default build would add a second copy of the 15 MB WebAssembly file to the bundle.
        alias: [{ find: /^onnxruntime-web\/wasm$/, replacement: join(PACKAGE, 'ort.wasm.min.mjs') }],
      },
    }),
    async generateBundle() {
      for (const name of Object.keys(TYPES)) {
        this.emitFile({ type: 'asset', fileName: `${FOLDER}/${name}`, source: await readFile(join(PACKAGE, name)) });
      }
    },
    configureServer(server) {
      server.middlewares.use((request, response, next) => {
        const path = new URL(request.url ?? '/', 'http://localhost').pathname;
        const found = Object.entries(TYPES).find(([name]) => path === `/${FOLDER}/${name}`);
        if (!found) return next();
        const [name, type] = found;
        response.writeHead(200, { ...server.config.server.headers, 'Content-Type': type });
        createReadStream(join(PACKAGE, name)).pipe(response);
      });
    },
  };
}
