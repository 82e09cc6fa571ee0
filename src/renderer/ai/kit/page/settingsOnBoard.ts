import type { PlainRecord, PlainValue } from '../../../../shared/board/model.ts';
import type { ProjectId } from '../../../../shared/ids.ts';

/**
 * Returns the settings of a result with images that the user can read. If the result was pasted from another project, its
 * settings name the board of that project, which others can't open. Every board has copies of all images of its results.
 */
export function settingsOnBoard(
  settings: PlainRecord,
  boardId: ProjectId,
  canOpen: (boardId: ProjectId) => boolean,
): PlainRecord {
  const readable = (value: PlainValue): PlainValue => {
    if (Array.isArray(value)) return value.map(readable);
    if (typeof value !== 'object' || value === null) return value;
    const record = Object.fromEntries(Object.entries(value).map(([key, each]) => [key, readable(each)]));
    const isMoved = typeof record.assetId === 'string' && typeof record.boardId === 'string';
    return isMoved && !canOpen(String(record.boardId)) ? { ...record, boardId } : record;
  };
  return readable(settings) as PlainRecord;
}
