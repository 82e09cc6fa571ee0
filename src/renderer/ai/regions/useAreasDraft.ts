/** Persists the marks on a picture on this computer, so that they survive a restart. */
import { useEffect, useRef } from 'react';
import { cloneBoardRecord } from '../../../shared/board/content/plainValues.ts';
import type { Size } from '../../../shared/board/model.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { type LooseRecord, listOf, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { createDrafts } from '../../platform/drafts/drafts.ts';
import { useDebouncedSave } from '../../platform/drafts/useDebouncedSave.ts';
import { isMaskEmpty, type MaskShape, maskFile } from '../kit/mask/maskShapes.ts';
import { shapeOfMaskFile } from '../kit/mask/restoreMask.ts';
import { type Areas, listAreas, NO_AREAS, replaceMarks } from './areas.ts';
import { readRegionSettings } from './regionSettings.ts';
import { changeAreas, useIsDone } from './useAreas.ts';

const SAVE_DELAY_MS = 1000;
const LONGEST_SIDE = 2048;
const drafts = createDrafts('ai-areas');

/** `key` identifies the picture. `restoreId` is set if a result was reopened, which has its own marks. */
export function useAreasDraft(
  key: string,
  areas: Areas,
  picture: HTMLImageElement | null,
  restoreId: string | undefined,
): void {
  const scheduleSave = useDebouncedSave(key, SAVE_DELAY_MS);
  const isDone = useIsDone(key);
  const readFor = useRef<string | null>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: must only run when another picture is opened
  useEffect(() => {
    if (!key) return;
    let isCurrent = true;
    const read = async () => {
      const saved = areas === NO_AREAS && !restoreId ? await drafts.of(key).read() : null;
      if (!saved) return;
      const marks = await readMarks(recordOf(saved));
      // The user may have started to draw in the meantime.
      changeAreas(key, (before) => (before === NO_AREAS ? marks : before));
    };
    read()
      .catch((error) => console.warn('[ai] the last areas could not be read:', messageOf(error)))
      .finally(() => {
        if (isCurrent) readFor.current = key;
      });
    return () => {
      isCurrent = false;
    };
  }, [key]);

  useEffect(() => {
    // Don't remove the draft before it was read.
    if (!key || !picture || (areas === NO_AREAS && readFor.current !== key)) return;
    const isEmpty = areas.selections.length === 0 && areas.sketch.length === 0;
    const draft = drafts.of(key);
    const size = { width: picture.naturalWidth, height: picture.naturalHeight };
    scheduleSave(async () => (isEmpty || isDone ? draft.remove() : draft.write(await recordOfMarks(areas, size))));
  }, [key, areas, isDone, picture, scheduleSave]);
}

async function recordOfMarks(areas: Areas, picture: Size): Promise<LooseRecord> {
  const selections = await Promise.all(
    listAreas(areas).map(async ({ id, label, prompt, reference, item, figure, shapes }) => {
      const mask = isMaskEmpty(shapes) ? '' : await encodedMask(shapes, picture);
      return { id, label, prompt, reference, item, figure, mask };
    }),
  );
  return cloneBoardRecord({ areas: selections, sketch: areas.sketch });
}

async function readMarks(saved: LooseRecord): Promise<Areas> {
  const { areas, sketch } = readRegionSettings(saved);
  const masks = listOf(saved.areas).map((area) => textOf(recordOf(area).mask));
  const selections = await Promise.all(
    areas.map(async ({ id, figure }, index) => {
      const mask = masks[index];
      return { id, figure, shapes: mask ? [await shapeOfMaskFile(new Blob([Uint8Array.fromBase64(mask)]))] : [] };
    }),
  );
  const facts = areas.map(({ id, label, prompt, reference, item }) => [id, { label, prompt, reference, item }]);
  return { ...replaceMarks(NO_AREAS, { selections, sketch }, Object.fromEntries(facts)), past: [] };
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
