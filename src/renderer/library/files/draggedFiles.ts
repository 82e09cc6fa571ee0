/** What a drag of library files carries within the window. */
export const FILE_DRAG_TYPE = 'application/x-tarvexbrd-library-files';

export function readDraggedIds(data: DataTransfer): ReadonlySet<unknown> {
  try {
    const ids: unknown = JSON.parse(data.getData(FILE_DRAG_TYPE));
    return new Set(Array.isArray(ids) ? ids : []);
  } catch {
    return new Set(); // Something else was dropped.
  }
}
