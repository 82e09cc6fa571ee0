/** The thread of the layer engine. See `layerEngineThread.ts`. */
import { parentPort } from 'node:worker_threads';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type { EngineAnswer, EngineOrder } from './engineMessages.ts';
import { analyzeLayer, composeLayers } from './layerEngine.ts';

parentPort?.on('message', async (order: EngineOrder) => {
  try {
    if ('analyze' in order) {
      const layer = await analyzeLayer(order.analyze);
      send({ layer }, layer.maskPng);
    } else {
      const composite = await composeLayers(order.compose);
      send({ composite }, composite.buffer);
    }
  } catch (error) {
    send({ error: { code: codeOf(error), message: messageOf(error) } });
  }
});

function send(answer: EngineAnswer, bytes?: Uint8Array): void {
  // Small buffers share their memory with others, so they are copied instead of handed over.
  const isAlone = bytes?.buffer instanceof ArrayBuffer && bytes.byteLength === bytes.buffer.byteLength;
  parentPort?.postMessage(answer, isAlone ? [bytes.buffer] : []);
}
