/** Persists the marks on a picture on this computer, so that they survive a restart. */
import { cloneBoardRecord } from '../../../shared/board/content/plainValues.ts';
import type { Size } from '../../../shared/board/model.ts';
import { type LooseRecord, listOf, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import type { ReadableAssets } from '../../board/nodes/picture/readPicture.ts';
import { createDrafts } from '../../platform/drafts/drafts.ts';
import { isMaskEmpty, type MaskShape, maskFile } from '../kit/mask/maskShapes.ts';
import { restoreMask, shapeOfMaskFile } from '../kit/mask/restoreMask.ts';
import { pictureKey } from '../kit/page/toolState.ts';
import { usePictureDraft } from '../kit/page/usePictureDraft.ts';
import type { ToolSession } from '../kit/page/useTool.ts';
import { readPhoto } from '../kit/page/useToolDraft.ts';
import { assetsOfBoard } from '../kit/source/sourceAssets.ts';
import type { SourcePicture } from '../kit/source/sourcePicture.ts';
import { type Areas, listAreas, NO_AREAS } from './areas.ts';
import { type RegionSettings, readRegionSettings, type StoredArea } from './regionSettings.ts';
import { newAreaId, storedAreas } from './useAreas.ts';

const LONGEST_SIDE = 2048;
const drafts = createDrafts('ai-areas');

export function useAreasDraft(
  { source, version, boardId }: ToolSession,
  areas: Areas,
  picture: HTMLImageElement | null,
  settings: RegionSettings,
): () => void {
  return usePictureDraft<Areas>({
    drafts,
    key: picture ? pictureKey(source) : '',
    version,
    marks: areas,
    isEmpty: areas.selections.length === 0 && areas.sketch.length === 0 && !areas.jobId,
    store: storedAreas,
    read: (saved) => readMarks(recordOf(saved)),
    write: async (marks) =>
      recordOfMarks(marks, { width: picture?.naturalWidth ?? 0, height: picture?.naturalHeight ?? 0 }),
    readResult: () => areasOfResult(settings, assetsOfBoard(boardId)),
  });
}

/** Returns true if the user has marked the picture in an earlier session. */
export async function hasSavedMarks(source: SourcePicture | null): Promise<boolean> {
  const { areas, sketch } = recordOf(await drafts.of(pictureKey(source)).read());
  return listOf(areas).length > 0 || listOf(sketch).length > 0;
}

/** Reads the areas, the figures and the sketch of an earlier edit. */
async function areasOfResult({ areas, sketch, photo }: RegionSettings, assets: ReadableAssets): Promise<Areas> {
  const shapes = areas.map(async ({ maskAssetId, figure }) =>
    maskAssetId && !figure ? [await restoreMask(assets, maskAssetId)] : [],
  );
  return { ...marksOf(areas, await Promise.all(shapes), sketch), ...(photo && { photo }) };
}

async function recordOfMarks(areas: Areas, picture: Size): Promise<LooseRecord> {
  const selections = await Promise.all(
    listAreas(areas).map(async ({ id, label, prompt, reference, item, figure, shapes }) => {
      const mask = isMaskEmpty(shapes) ? '' : await encodedMask(shapes, picture);
      return { id, label, prompt, reference, item, figure, mask };
    }),
  );
  return cloneBoardRecord({ areas: selections, sketch: areas.sketch, jobId: areas.jobId, photo: areas.photo });
}

async function readMarks(saved: LooseRecord): Promise<Areas> {
  const { areas, sketch } = readRegionSettings(saved);
  const shapes = listOf(saved.areas).map(async (area) => {
    const mask = textOf(recordOf(area).mask);
    return mask ? [await shapeOfMaskFile(new Blob([Uint8Array.fromBase64(mask)]))] : [];
  });
  const marks = marksOf(areas, await Promise.all(shapes), sketch);
  return { ...marks, jobId: textOf(saved.jobId) || null, ...readPhoto(saved.photo) };
}

/** The areas get new ids. Otherwise, undo would show earlier areas with the texts of these. */
function marksOf(areas: readonly StoredArea[], shapes: MaskShape[][], sketch: Areas['sketch']): Areas {
  const ids = areas.map(newAreaId);
  const selections = areas.map(({ figure }, at) => ({ id: ids[at] ?? '', figure, shapes: shapes[at] ?? [] }));
  const facts = areas.map(({ label, prompt, reference, item }, at) => [ids[at], { label, prompt, reference, item }]);
  return { ...NO_AREAS, selections, sketch, facts: Object.fromEntries(facts) };
}

/** Most areas stay the same between two saves. */
const encodedMasks = new WeakMap<readonly MaskShape[], Promise<string>>();

function encodedMask(shapes: readonly MaskShape[], { width, height }: Size): Promise<string> {
  const known = encodedMasks.get(shapes);
  if (known) return known;
  const scale = Math.min(1, LONGEST_SIDE / Math.max(width, height));
  const file = maskFile(shapes, { width: Math.ceil(width * scale), height: Math.ceil(height * scale) });
  const encoded = file.then(async (mask) => new Uint8Array(await mask.arrayBuffer()).toBase64());
  encodedMasks.set(shapes, encoded);
  return encoded;
}
