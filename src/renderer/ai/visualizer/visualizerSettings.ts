/** What the page saves with its results, beside the surfaces. */

import { cloneBoardRecord } from '../../../shared/board/content/plainValues.ts';
import type { PlainRecord } from '../../../shared/board/model.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { listOf, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import type { ReadableAssets } from '../../board/nodes/picture/readPicture.ts';
import { type MaskShape, maskFile } from '../kit/mask/maskShapes.ts';
import { restoreMask } from '../kit/mask/restoreMask.ts';
import { copyPictureFor } from '../kit/source/sourcePicture.ts';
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
  const stored = surfaces.map(async (surface) => {
    const shapes = masks[surface.id]?.shapes ?? [];
    const maskAssetId = shapes.length
      ? await storePicture(await maskFile(shapes, maskSize), { boardId, feature: VISUALIZER_TOOL })
      : '';
    return { ...surface, material: await readableMaterial(surface, boardId), maskAssetId };
  });
  return cloneBoardRecord({
    ...output,
    // Boards keep the assets of the fields "assetId" and "maskAssetId", and let their members read them.
    surfaces: await Promise.all(stored),
    cage,
    cageOrigin,
    savedId: crypto.randomUUID(),
  });
}

/** Other people on the board, and other computers, reopen the result with its materials. */
async function readableMaterial({ material }: VisualizerSurface, boardId: string | null) {
  if (!material) return null;
  return { ...material, assetId: await copyPictureFor(material, boardId, VISUALIZER_TOOL), boardId };
}

/** The surfaces of a result that is reopened. Null for the settings of a new picture. */
export async function readSaved(
  settings: PlainRecord,
  assets: ReadableAssets,
): Promise<{ plan: VisualizerPlan; masks: Record<string, MaskShape> } | null> {
  if (!settings.surfaces) return null;
  const plan = readPlan(settings);
  const masks: Record<string, MaskShape> = {};
  for (const { id, maskAssetId } of listOf(settings.surfaces).map(recordOf)) {
    if (!textOf(maskAssetId)) continue;
    try {
      masks[textOf(id)] = await restoreMask(assets, textOf(maskAssetId));
    } catch (error) {
      // The other surfaces and all materials are still useful.
      console.warn('[MaterialVisualizer] the selection of a surface is missing:', messageOf(error));
    }
  }
  return { plan, masks };
}
