/** What the page saves with its results, beside the surfaces. */

import { cloneBoardRecord } from '../../../shared/board/content/plainValues.ts';
import type { PlainRecord } from '../../../shared/board/model.ts';
import { recordOf, textOf } from '../../../shared/records/looseValues.ts';
import type { ReadableAssets } from '../../board/nodes/picture/readPicture.ts';
import { type MaskShape, maskFile } from '../kit/mask/maskShapes.ts';
import { restoreMask } from '../kit/mask/restoreMask.ts';
import { sourceFor } from '../kit/source/sourcePicture.ts';
import { storePicture } from '../run/storePicture.ts';
import { type Quality, readQuality } from '../tools/quality.ts';
import { readPlan, type VisualizerPlan, type VisualizerSurface } from './surfaces.ts';
import type { OpenWork, VisualizerState } from './visualizerWork.ts';

export const VISUALIZER_TOOL = 'materialVisualizer';

export interface OutputChoice extends Quality {
  /** "shown": the preview is the result. "rendered": the AI draws it. */
  mode: 'shown' | 'rendered';
  /** In place of a new picture. */
  isLayer: boolean;
}

export function readOutput(settings: PlainRecord): OutputChoice {
  return {
    ...readQuality(settings),
    mode: settings.mode === 'rendered' ? 'rendered' : 'shown',
    isLayer: settings.isLayer === true,
  };
}

const MASK_SIDE = 2048;

/** Stores the selections, so that the result can be reopened on another computer. */
export async function settingsToSave(
  { surfaces, cage, cageOrigin, masks }: VisualizerState,
  output: OutputChoice,
  { size, boardId }: { size: OpenWork['size']; boardId: string | null },
): Promise<PlainRecord> {
  const scale = Math.min(1, MASK_SIDE / Math.max(size.width, size.height));
  const maskSize = { width: Math.round(size.width * scale), height: Math.round(size.height * scale) };
  const stored = surfaces.map(async ({ id }) => {
    const shapes = masks[id]?.shapes ?? [];
    const assetId = shapes.length
      ? await storePicture(await maskFile(shapes, maskSize), { boardId, feature: VISUALIZER_TOOL })
      : '';
    return [id, assetId] as const;
  });
  const maskAssetIds = Object.fromEntries(await Promise.all(stored));
  const readable = await Promise.all(surfaces.map((surface) => withReadableMaterial(surface, boardId)));
  return cloneBoardRecord({
    ...output,
    surfaces: readable,
    cage,
    cageOrigin,
    maskAssetIds,
    savedId: crypto.randomUUID(),
  });
}

/** Other members of a team reopen the result with its materials. */
async function withReadableMaterial(surface: VisualizerSurface, boardId: string | null): Promise<VisualizerSurface> {
  const { material } = surface;
  if (!material) return surface;
  const assetId = await sourceFor({ ...material, nodeId: null }, boardId, VISUALIZER_TOOL);
  return assetId === material.assetId ? surface : { ...surface, material: { ...material, assetId, boardId } };
}

/** The surfaces of a result that is reopened. Null for the settings of a new picture. */
export async function readSaved(
  settings: PlainRecord,
  assets: ReadableAssets,
): Promise<{ plan: VisualizerPlan; masks: Record<string, MaskShape> } | null> {
  if (!settings.surfaces) return null;
  const plan = readPlan(settings);
  const ids = recordOf(settings.maskAssetIds);
  const masks: Record<string, MaskShape> = {};
  for (const { id } of plan.surfaces) {
    const assetId = textOf(ids[id]);
    if (assetId) masks[id] = await restoreMask(assets, assetId);
  }
  return { plan, masks };
}
