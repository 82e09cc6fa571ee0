/** Encodes library items for their way to a board, by drag and drop between windows or through the main process. */

import { extToMime } from '../../shared/assets/assetMimeUtils.ts';
import type { LibraryItem } from '../../shared/library/libraryRecords.ts';
import { isRecord, listOf, parsedJson } from '../../shared/records/looseValues.ts';

export type DraggedItem = Pick<
  LibraryItem,
  'name' | 'assetId' | 'fileExt' | 'mimeType' | 'width' | 'height' | 'nodeData'
>;

const DRAG_TYPE = 'application/x-tarvexbrd-library-items';
const ONLINE_DRAG_TYPE = 'application/x-tarvexbrd-online-items';

export function dragItems(transfer: DataTransfer, items: readonly DraggedItem[]): void {
  const carried = items.map(({ name, assetId, fileExt, mimeType, width, height, nodeData }) => {
    return { name, assetId, fileExt, mimeType, width, height, nodeData };
  });
  transfer.setData(DRAG_TYPE, JSON.stringify(carried));
  transfer.effectAllowed = 'copy';
}

/** Only the ids of online items are transferred. The board downloads the pictures after the drop. */
export function dragOnlineItems(transfer: DataTransfer, items: readonly { id: string }[]): void {
  transfer.setData(ONLINE_DRAG_TYPE, JSON.stringify(items.map(({ id }) => id)));
  transfer.effectAllowed = 'copy';
}

export function readDraggedOnlineItems(transfer: DataTransfer | null): string[] | null {
  if (!transfer?.types.includes(ONLINE_DRAG_TYPE)) return null;
  return listOf(parsedJson(transfer.getData(ONLINE_DRAG_TYPE))).filter((id) => typeof id === 'string');
}

/** Returns null if the transfer does not come from the library. */
export function readDraggedItems(transfer: DataTransfer | null): DraggedItem[] | null {
  if (!transfer?.types.includes(DRAG_TYPE)) return null;
  return listOf(parsedJson(transfer.getData(DRAG_TYPE))).filter(isRecord) as unknown as DraggedItem[];
}

export function fileNameOf({ name, fileExt }: Pick<DraggedItem, 'name' | 'fileExt'>): string {
  return `${name}${fileExt ?? ''}`;
}

/** Files with an uppercase extension were stored without a useful MIME type, so it is derived from the extension. */
export function mimeTypeOf({ mimeType, fileExt }: Pick<DraggedItem, 'mimeType' | 'fileExt'>): string {
  return mimeType?.startsWith('image/') ? mimeType : extToMime(fileExt);
}
