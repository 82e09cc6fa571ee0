/** Creates a 3D model of the object in a picture. Pictures of its other sides make the model more accurate. */

import type { PlainRecord } from '../../../shared/board/model.ts';
import type { ThreeDView } from '../../../shared/channels/ai.ts';
import { finiteNumberOf, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { type Restore, refusalOf, requireSource, type SubmitTool } from './tool.ts';

export const MODEL_VIEWS: readonly ThreeDView[] = ['left', 'back', 'right'];

export type ModelSettings = {
  /** The stored pictures, keyed by the side that they show. The field name marks them as assets of the board. */
  views: { [Side in ThreeDView]?: { assetId: string } };
  /** If true, the model consists of quads, which are easier to edit in 3D programs. */
  quadMesh: boolean;
  /** If true, the model has the estimated real size of the object. */
  autoScale: boolean;
  /** If false, the model is plain gray. */
  hasTexture: boolean;
  /** The maximum number of faces; null lets the AI model decide. */
  faceLimit: number | null;
};

export const FACE_LIMITS = [10_000, 30_000, 100_000] as const;

export function readModelSettings(settings: PlainRecord): ModelSettings {
  const views: ModelSettings['views'] = {};
  for (const side of MODEL_VIEWS) {
    const view = recordOf(settings.views)[side];
    // The history, and older boards, only contain the id.
    const assetId = textOf(view) || textOf(recordOf(view).assetId);
    if (assetId) views[side] = { assetId };
  }
  return {
    views,
    quadMesh: settings.quadMesh === true,
    autoScale: settings.autoScale === true,
    hasTexture: settings.hasTexture !== false,
    faceLimit: FACE_LIMITS.find((limit) => limit === settings.faceLimit) ?? null,
  };
}

export const submitModel: SubmitTool = ({ request, settings, source, invoke }) => {
  const { nodeId, assetId } = requireSource({ source });
  const { views, quadMesh, autoScale, hasTexture, faceLimit } = readModelSettings(settings);
  const [width, height] = [finiteNumberOf(settings.width), finiteNumberOf(settings.height)];
  const asked = {
    ...request,
    sourceAssetId: assetId,
    sourceNodeId: nodeId,
    viewAssets: views,
    options: { texture: hasTexture, quadMesh, autoScale, ...(faceLimit && { faceLimit }) },
    ...(width && height && { dimensions: { width, height } }),
  };
  return invoke('threed:submit', asked).catch(refusalOf);
};

export const restoreModel: Restore = (entry) => {
  // Entries of a team store these options in a nested record.
  const options = { ...entry.options, ...recordOf(entry.options.options) };
  return readModelSettings({
    views: recordOf(options.viewAssetIds) as PlainRecord,
    quadMesh: options.quadMesh === true,
    autoScale: options.autoScale === true || options.autoSize === true,
    hasTexture: options.texture !== false && options.texture !== 'none',
    faceLimit: finiteNumberOf(options.faceLimit),
  });
};
