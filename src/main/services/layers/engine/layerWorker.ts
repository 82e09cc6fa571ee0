/** The worker thread of the layer engine. See `layerEngineThread.ts`. */
import { parentPort } from 'node:worker_threads';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type { EngineAnswer, LayerEngineRequest } from './engineMessages.ts';
import { analyzeLayer, composeLayers } from './layerEngine.ts';

// A rejection in this async handler would have no receiver, so failures are caught and sent as an
// answer with a code and a message.
parentPort?.on('message', async (order: LayerEngineRequest) => {
  try {
    if ('analyze' in order) {
      const layer = await analyzeLayer(order.analyze);
      // The answer and the transfer list must name the same copy.
      const maskPng = ownCopy(layer.maskPng);
      send({ layer: { ...layer, maskPng } }, maskPng);
    } else {
      const composite = await composeLayers(order.compose);
      const buffer = ownCopy(composite.buffer);
      send({ composite: { ...composite, buffer } }, buffer);
    }
  } catch (error) {
    send({ error: { code: codeOf(error), message: messageOf(error) } });
  }
});

/** The memory of the image library can't be transferred to another thread. */
function ownCopy(bytes: Uint8Array): Uint8Array<ArrayBuffer> {
  return new Uint8Array(bytes);
}

/**
 * A transferred buffer moves to the other thread without being cloned and can't be used here
 * afterwards. Error answers have no bytes, so their transfer list is empty.
 */
function send(answer: EngineAnswer, bytes?: Uint8Array<ArrayBuffer>): void {
  parentPort?.postMessage(answer, bytes ? [bytes.buffer] : []);
}
