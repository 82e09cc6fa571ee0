/** Persists the selection of a page on this computer, so that it survives a restart. */
import { useEffect, useRef } from 'react';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { textOf } from '../../../../shared/records/looseValues.ts';
import { createDrafts } from '../../../platform/drafts/drafts.ts';
import { useDebouncedSave } from '../../../platform/drafts/useDebouncedSave.ts';
import type { ToolSession } from '../page/useTool.ts';
import { maskFile } from './maskShapes.ts';
import { shapeOfMaskFile } from './restoreMask.ts';
import type { MaskEdit } from './useMask.ts';

const SAVE_DELAY_MS = 1000;
const LONGEST_SIDE = 2048;
const drafts = createDrafts('ai-selection');

export function useMaskDraft({ shapes, draw }: MaskEdit, { tool, source, picture, restoreId }: ToolSession): void {
  const assetId = picture instanceof HTMLImageElement ? source?.assetId : undefined;
  const isEmpty = useRef(true);
  isEmpty.current = shapes.length === 0;
  const readFor = useRef<string | null>(null);
  const scheduleSave = useDebouncedSave(assetId ?? '', SAVE_DELAY_MS);

  // biome-ignore lint/correctness/useExhaustiveDependencies: must only run when another picture is opened
  useEffect(() => {
    // A reopened result has its own selection.
    if (!assetId || restoreId || !isEmpty.current) return;
    const read = async () => {
      const saved = textOf(await drafts.of(`${tool.id} ${assetId}`).read());
      const shape = saved && (await shapeOfMaskFile(new Blob([Uint8Array.fromBase64(saved)])));
      // The user may have started another selection in the meantime.
      if (shape && isEmpty.current) draw(shape);
    };
    read()
      .catch((error) => console.warn('[ai] the last selection could not be read:', messageOf(error)))
      .finally(() => {
        readFor.current = assetId;
      });
  }, [assetId, restoreId]);

  useEffect(() => {
    if (!assetId || !(picture instanceof HTMLImageElement)) return;
    // Don't remove the draft before it was read.
    if (shapes.length === 0 && readFor.current !== assetId) return;
    const draft = drafts.of(`${tool.id} ${assetId}`);
    const { naturalWidth, naturalHeight } = picture;
    const scale = Math.min(1, LONGEST_SIDE / Math.max(naturalWidth, naturalHeight));
    const size = { width: Math.ceil(naturalWidth * scale), height: Math.ceil(naturalHeight * scale) };
    const save = async () => {
      if (shapes.length === 0) return draft.remove();
      const file = new Uint8Array(await (await maskFile(shapes, size)).arrayBuffer());
      await draft.write(file.toBase64());
    };
    scheduleSave(save);
  }, [tool.id, assetId, picture, shapes, scheduleSave]);
}
