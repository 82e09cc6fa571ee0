/**
 * Cached results for pictures on this computer. The key identifies the picture, for example "asset:" and its id, and
 * has at most 512 characters. Mask drafts are stored separately for each account. All caches can delete entries that were
 * not used for a long time.
 */
import { codedError } from '../../../shared/errors/codedError.ts';
import type {
  AnalysisElement,
  AnalysisHit,
  GeometryCacheRecord,
  GeometrySave,
  MaskDraft,
  MaskDraftHit,
} from '../../../shared/vision/caches.ts';
import type { VisionFailure } from '../../../shared/vision/modelFiles.ts';
import { invokeMain } from '../../bridge/index.ts';

/** Returns null if there is no valid entry. */
export async function loadMaskDraft(assetKey: string): Promise<MaskDraftHit | null> {
  const answer = accepted(
    await invokeMain('material-visualizer:analysis-cache-load', { cacheDomain: 'mask-draft', assetKey }),
  );
  return answer.cacheHit && 'alphaBytes' in answer ? answer : null;
}

export async function saveMaskDraft(assetKey: string, draft: MaskDraft): Promise<void> {
  accepted(
    await invokeMain('material-visualizer:analysis-cache-save', { ...draft, cacheDomain: 'mask-draft', assetKey }),
  );
}

export async function clearMaskDraft(assetKey: string): Promise<void> {
  accepted(await invokeMain('material-visualizer:analysis-cache-clear', { cacheDomain: 'mask-draft', assetKey }));
}

/** Returns the surfaces of a scene analysis with their masks, or null if there is no complete result. */
export async function loadAnalysis(assetKey: string): Promise<AnalysisHit | null> {
  const answer = accepted(await invokeMain('material-visualizer:analysis-cache-load', { assetKey }));
  return answer.cacheHit && 'elements' in answer ? answer : null;
}

/** Every element needs a mask or `maskUnavailable`. Otherwise, the result is incomplete and will never be loaded. */
export async function saveAnalysis(
  assetKey: string,
  elements: readonly AnalysisElement[],
  masks: readonly { id: string; bytes: Uint8Array }[],
): Promise<void> {
  accepted(await invokeMain('material-visualizer:analysis-cache-save', { assetKey, elements, masks }));
}

export async function clearAnalysis(assetKey: string): Promise<void> {
  accepted(await invokeMain('material-visualizer:analysis-cache-clear', { assetKey }));
}

/** Returns null if there is no entry, or if it was calculated for a different version of the picture. */
export async function loadGeometry(assetKey: string, sourceImageHash?: string): Promise<GeometryCacheRecord | null> {
  const answer = await invokeMain('material-visualizer:moge2-geometry-cache-load', {
    assetKey,
    expectedSourceImageHash: sourceImageHash,
  });
  if (!answer) return null;
  if ('ok' in answer) throw codedError(answer.code, { message: answer.error });
  const { points, normal, ...maps } = answer.maps;
  return {
    ...answer,
    maps: { ...maps, points: new Float32Array(points.buffer), normal: new Float32Array(normal.buffer) },
  };
}

export async function saveGeometry(geometry: GeometrySave): Promise<void> {
  accepted(await invokeMain('material-visualizer:moge2-geometry-cache-save', geometry));
}

function accepted<Answer extends { ok: true }>(answer: Answer | VisionFailure): Answer {
  if (!answer.ok) throw codedError(answer.code, { message: answer.error });
  return answer;
}
