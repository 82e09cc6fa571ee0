/** The channel of the layer store. */
import type { LayerStackRefusal } from '../../../shared/channels/layerStack.ts';
import { codeOf } from '../../../shared/errors/codedError.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { createLayerStackServerClient, type LayerStackServerClient } from './layerStackServerClient.ts';

/**
 * Allows 3 to 64 characters: the first letter and 2 to 63 more.
 */
const CODE = /^[a-z][a-z0-9_]{2,63}$/;

export const layerStackService = {
  register(channels: AppChannels, client: LayerStackServerClient = createLayerStackServerClient()): void {
    // Failures are returned as an answer and not thrown, so the window receives the code and the
    // status as plain fields.
    channels.handle('layer-stack:request', async (payload) => {
      try {
        return { ok: true, result: await client.request(payload) };
      } catch (error) {
        return refusalOf(error);
      }
    });
  },
};

/**
 * Checks the code again, because any thrown error can arrive here. Text that doesn't have the form
 * of a code is replaced and doesn't reach the window.
 */
function refusalOf(error: unknown): LayerStackRefusal {
  const code = codeOf(error);
  const { status } = error as { status?: unknown };
  return {
    ok: false,
    code: code && CODE.test(code) ? code : 'layer_stack_unavailable',
    status: typeof status === 'number' && Number.isInteger(status) ? status : null,
  };
}
