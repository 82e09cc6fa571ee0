/** Parses the server's answers about the canvases of a row, and creates ids for new ones. */
import { randomBytes as systemRandomBytes } from 'node:crypto';
import type { BoardCanvasEntry } from '../../../../shared/board/records.ts';
import { MAX_BOARD_NAME_LENGTH } from '../../../../shared/limits.ts';
import { isRecord } from '../../../../shared/records/looseValues.ts';

export type RandomBytes = (count: number) => Uint8Array;

const ID_ALPHABET = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_-';
const ID_LENGTH = 22;

/** The id has 132 random bits, so it need not be checked for duplicates. */
export function newId(prefix: string, randomBytes: RandomBytes = systemRandomBytes): string {
  return prefix + Array.from(randomBytes(ID_LENGTH), (byte) => ID_ALPHABET[byte % ID_ALPHABET.length]).join('');
}

export function newBoardCanvasId(randomBytes?: RandomBytes): string {
  return newId('cv_', randomBytes);
}

export function canvasNameOf(value: unknown): string | null {
  const name = typeof value === 'string' ? value.trim() : '';
  return name && name.length <= MAX_BOARD_NAME_LENGTH ? name : null;
}

/** Returns null if any entry is invalid, because a page treats the list as complete. */
export function normalizeCanvasList(value: unknown): BoardCanvasEntry[] | null {
  if (!Array.isArray(value)) return null;
  const isEntry = (entry: unknown) =>
    isRecord(entry) && typeof entry.id === 'string' && entry.id !== '' && typeof entry.name === 'string';
  if (!value.every(isEntry)) return null;
  return value.map(({ id, name, position, backupOfCanvasId }, index) => ({
    id,
    name,
    position: Number.isSafeInteger(position) ? position : index,
    backupOfCanvasId: typeof backupOfCanvasId === 'string' ? backupOfCanvasId : null,
  }));
}
