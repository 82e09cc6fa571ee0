/**
 * Runs the layer engine in a worker thread, because its loops over all pixels take seconds. Requests run one at a time,
 * because a large composite takes several hundred megabytes.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { createPermits } from '../../../../shared/async/permits.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { copyOf } from '../../../utils/byteSlices.ts';
import { imageWork, loadImageLibrary } from '../../file/assets/images/imageLibrary.ts';
import type { EngineAnswer, LayerEngineRequest } from './engineMessages.ts';
import type { CompositeInput, CompositeResult } from './layerComposite.ts';
import type { AnalysisInput, AnalyzedLayer } from './layerEngine.ts';

/** The thread ends after this idle time, which frees its memory. */
const IDLE_MS = 30_000;

export interface LayerEngineThread {
  analyzeLayer(input: AnalysisInput): Promise<AnalyzedLayer>;
  composeLayers(input: CompositeInput): Promise<CompositeResult>;
}

export function createLayerEngineThread(): LayerEngineThread & { close(): Promise<void> } {
  const permits = createPermits(1);
  let worker: Worker | null = null;
  let idle: NodeJS.Timeout | undefined;

  async function open(): Promise<Worker> {
    // Load the image library in this thread first, because the thread that loads it first must also end last.
    await loadImageLibrary();
    const opened = new Worker(workerPath());
    opened.unref();
    opened.once('exit', () => {
      if (worker === opened) worker = null;
    });
    return opened;
  }

  async function ask(order: LayerEngineRequest, copies: readonly Buffer<ArrayBuffer>[]): Promise<EngineAnswer> {
    clearTimeout(idle);
    worker ??= await open();
    const asked = worker;
    const { promise, resolve, reject } = Promise.withResolvers<EngineAnswer>();
    const onExit = () => reject(new Error('The thread of the layer engine has ended.'));
    asked.once('message', resolve).once('error', reject).once('exit', onExit);
    asked.postMessage(
      order,
      copies.map(({ buffer }) => buffer),
    );
    try {
      const answer = await promise;
      if (!answer.error) return answer;
      const { code, message } = answer.error;
      throw code ? codedError(code, { message }) : new Error(message);
    } finally {
      asked.off('message', resolve).off('error', reject).off('exit', onExit);
      idle = setTimeout(() => void close(), IDLE_MS).unref();
    }
  }

  async function close(): Promise<void> {
    clearTimeout(idle);
    const ended = worker;
    // Reset this immediately. Otherwise a new request would be sent to the thread that is ending.
    worker = null;
    await ended?.terminate();
  }

  /** Copies the bytes, because other code may still use the same images. */
  function run(prepare: (copy: (bytes: Uint8Array) => Promise<Uint8Array>) => Promise<LayerEngineRequest>) {
    return permits.run(() =>
      imageWork.run(async () => {
        const copies: Buffer<ArrayBuffer>[] = [];
        const order = await prepare(async (bytes) => {
          const copy = await copyOf(bytes);
          copies.push(copy);
          return copy;
        });
        return ask(order, copies);
      }),
    );
  }

  return {
    async analyzeLayer(input) {
      const { layer } = await run(async (copy) => ({
        analyze: {
          ...input,
          inputBuffer: await copy(input.inputBuffer),
          resultBuffer: await copy(input.resultBuffer),
          intentMaskBuffer: input.intentMaskBuffer ? await copy(input.intentMaskBuffer) : null,
        },
      }));
      return answered(layer);
    },
    async composeLayers(input) {
      const { composite } = await run(async (copy) => {
        const layers = [];
        for (const layer of input.layers ?? []) {
          const maskBuffer = layer.maskBuffer && (await copy(layer.maskBuffer));
          layers.push({ ...layer, resultBuffer: await copy(layer.resultBuffer), maskBuffer });
        }
        return { compose: { ...input, baseBuffer: await copy(input.baseBuffer), layers } };
      });
      return answered(composite);
    },
    close,
  };
}

function answered<Result>(result: Result | undefined): Result {
  if (!result) throw new Error('The layer engine has answered something else.');
  return result;
}

/** Returns the bundled worker, or its source file in a test. */
function workerPath(): string | URL {
  const bundled = join(import.meta.dirname, 'layerWorker.js');
  return existsSync(bundled) ? bundled : new URL('./layerWorker.ts', import.meta.url);
}
