/** The channels of the layer engine. Images are passed by their asset ids. */
import type { LayerAnalyzeAnswer, LayerCompositeAnswer, LayerFailure } from '../../../shared/channels/layers.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { type LooseRecord, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { createLayerEngineThread, type LayerEngineThread } from './engine/layerEngineThread.ts';
import {
  ACCOUNT_CHANGED,
  createLayerAssets,
  type LayerAssetOwner,
  type LayerAssetPorts,
  layerAssetPorts,
} from './layerAssets.ts';
import { readAnalyzeRequest, readCompositeRequest } from './layerRequests.ts';

/**
 * Both parts can be replaced, which lets tests run without real assets or a worker thread.
 */
export interface LayerChannelParts {
  ports?: LayerAssetPorts;
  engine?: LayerEngineThread;
}

/**
 * Both handlers share one engine, whereas the asset access is created for each request, because it
 * is bound to an account and perhaps a team.
 */
export function createLayerChannels({
  ports = layerAssetPorts,
  engine = createLayerEngineThread(),
}: LayerChannelParts = {}) {
  // Has to run before the first wait of a request. The scope captured here is also used for the
  // save at the end, so that a result isn't stored for an account that signed in meanwhile.
  function accountOf(payload: LooseRecord): Pick<LayerAssetOwner, 'expectedUserId' | 'scope' | 'sharedBoardId'> {
    const expectedUserId = textOf(payload.expectedUserId);
    const sharedBoardId = textOf(payload.sharedBoardId) || null;
    return { expectedUserId, scope: ports.captureAccount(expectedUserId), sharedBoardId };
  }

  async function analyze(payload: LooseRecord): Promise<LayerAnalyzeAnswer> {
    const account = accountOf(payload);
    const { inputAssetId, resultAssetId, intentMaskAssetId, team, ...options } = readAnalyzeRequest(payload);
    const assets = createLayerAssets(ports, { ...account, team });
    // Waits for all three reads even if one fails. With Promise.all, the first failure would win,
    // and missing marks could hide a missing photo. Without marks, the third entry is fulfilled
    // with null.
    const [input, result, intent] = await Promise.allSettled([
      assets.read(inputAssetId),
      assets.read(resultAssetId),
      intentMaskAssetId ? assets.read(intentMaskAssetId) : null,
    ]);
    // The order of these checks decides which error is reported: the input first, then the result,
    // and the marks last.
    if (input.status === 'rejected') throw input.reason;
    if (result.status === 'rejected') throw result.reason;
    if (intent.status === 'rejected') {
      // Use a separate code for missing marks, so that the window can repeat the request without them.
      const isMissing = codeOf(intent.reason) === 'layer_asset_unavailable';
      throw isMissing ? codedError('layer_intent_mask_unavailable') : intent.reason;
    }
    // The mask is taken out of the analysis, because the answer refers to it by its asset id.
    const { maskPng, ...analysis } = await engine.analyzeLayer({
      ...options,
      inputBuffer: input.value.buffer,
      resultBuffer: result.value.buffer,
      intentMaskBuffer: intent.value?.buffer ?? null,
    });
    const { assetId: maskAssetId, assetObjectId } = await assets.save(maskPng, 'image/png');
    return { ok: true, maskAssetId, ...(assetObjectId && { maskAssetObjectId: assetObjectId }), ...analysis };
  }

  async function composite(payload: LooseRecord): Promise<LayerCompositeAnswer> {
    const account = accountOf(payload);
    const { baseAssetId, frame, layers, team } = readCompositeRequest(payload);
    const assets = createLayerAssets(ports, { ...account, team });
    const base = await assets.read(baseAssetId);
    const shown = [];
    for (const { resultAssetId, maskAssetId, ...layer } of layers) {
      // Skipped before its images are read, so a hidden layer with a missing image can't make the
      // composite fail.
      if (layer.hidden || layer.opacity === 0) continue;
      // Layers are read one after another, which keeps them in the order of the request. Only the
      // two images of a layer are read at the same time.
      const [result, mask] = await Promise.all([
        assets.read(resultAssetId),
        maskAssetId ? assets.read(maskAssetId) : null,
      ]);
      shown.push({ ...layer, resultBuffer: result.buffer, maskBuffer: mask?.buffer ?? null });
    }
    const { buffer, mime, width, height } = await engine.composeLayers({
      baseBuffer: base.buffer,
      baseMime: base.mime,
      frame,
      layers: shown,
    });
    return { ok: true, ...(await assets.save(buffer, mime)), mimeType: mime, width, height };
  }

  return {
    // The payload is converted inside the callback, so that an error there also becomes an answer.
    handleLayerAnalyze: (payload: unknown) => answered(() => analyze(recordOf(payload))),
    handleLayerComposite: (payload: unknown) => answered(() => composite(recordOf(payload))),
  };
}

/**
 * Turns errors into answers, so the handlers don't reject. For example, 'layer_asset_unavailable'
 * is passed on, while an error without a code is logged and becomes 'layer_engine_failed'.
 */
async function answered<Answer>(work: () => Promise<Answer>): Promise<Answer | LayerFailure> {
  try {
    return await work();
  } catch (error) {
    const code = codeOf(error);
    if (code?.startsWith('layer_') || code === ACCOUNT_CHANGED) return { ok: false, code };
    console.warn('[layer] engine failed:', messageOf(error));
    return { ok: false, code: 'layer_engine_failed' };
  }
}
