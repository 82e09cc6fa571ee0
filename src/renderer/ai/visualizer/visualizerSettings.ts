/** The settings that the page saves with its results, in addition to the surfaces. */

import { cloneBoardRecord } from '../../../shared/board/content/plainValues.ts';
import type { PlainRecord } from '../../../shared/board/model.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { listOf, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import type { ReadableAssets } from '../../board/nodes/picture/readPicture.ts';
import { type MaskShape, maskFile } from '../kit/mask/maskShapes.ts';
import { restoreMask } from '../kit/mask/restoreMask.ts';
import { copyPictureFor } from '../kit/source/sourcePicture.ts';
import { storePicture } from '../run/storePicture.ts';
import { type Quality, readEditQuality } from '../tools/quality.ts';
import { readPlan, type VisualizerSurface } from './surfaces.ts';
import type { OpenWork, SavedSurfaces, VisualizerState } from './visualizerWork.ts';

export const VISUALIZER_TOOL = 'materialVisualizer';

export interface OutputChoice extends Quality {
  /** "shown" means that the preview is the result. "rendered" means that the AI renders it. */
  mode: 'shown' | 'rendered';
  /** If true, the result is added as a layer instead of a new picture. */
  isLayer: boolean;
}

export function readOutput(settings: PlainRecord): OutputChoice {
  return {
    ...readEditQuality(settings),
    mode: settings.mode === 'rendered' ? 'rendered' : 'shown',
    isLayer: settings.isLayer === true,
  };
}

const MASK_SIDE = 2048;

/** Stores the selections as pictures, so that the result can be reopened on another computer. */
export async function settingsToSave(
  { surfaces, cage, cageOrigin, measuredPlanes, masks }: VisualizerState,
  output: OutputChoice,
  { size, boardId }: { size: OpenWork['size']; boardId: ProjectId | null },
): Promise<PlainRecord> {
  const scale = Math.min(1, MASK_SIDE / Math.max(size.width, size.height));
  const maskSize = { width: Math.round(size.width * scale), height: Math.round(size.height * scale) };
  const stored = surfaces.map(async (surface) => {
    const shapes = memberOf(masks, surface.id) ?? [];
    const maskAssetId = shapes.length
      ? await storePicture(await maskFile(shapes, maskSize), { boardId, feature: VISUALIZER_TOOL })
      : '';
    return { ...surface, material: await readableMaterial(surface, boardId), maskAssetId };
  });
  return cloneBoardRecord({
    ...output,
    // Boards only keep assets that are in the fields "assetId" and "maskAssetId", and share them with their members.
    surfaces: await Promise.all(stored),
    cage,
    cageOrigin,
    measuredPlanes,
  });
}

/** Copies the material, so that other users of the board and other computers can read it. */
async function readableMaterial({ material }: VisualizerSurface, boardId: ProjectId | null) {
  if (!material) return null;
  return { ...material, assetId: await copyPictureFor(material, boardId, VISUALIZER_TOOL), boardId };
}

/** Returns the surfaces of a reopened result, or null if the settings belong to a new picture. */
export async function readSaved(settings: PlainRecord, assets: ReadableAssets): Promise<SavedSurfaces | null> {
  if (!settings.surfaces) return null;
  const plan = readPlan(settings);
  const masks: Record<string, MaskShape> = {};
  for (const { id, maskAssetId } of listOf(settings.surfaces).map(recordOf)) {
    if (!textOf(maskAssetId)) continue;
    try {
      masks[textOf(id)] = await restoreMask(assets, textOf(maskAssetId));
    } catch (error) {
      // The other surfaces and all materials can still be restored.
      console.warn('[MaterialVisualizer] the selection of a surface is missing:', messageOf(error));
    }
  }
  return { plan, masks };
}
