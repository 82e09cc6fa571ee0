/** The messages between a board window and an embedded editor. Invalid messages are ignored. */
import type { Rect } from '../../../../desktop/contract.ts';
import type { AreaRect, OfficeEmbedCommand } from '../../../../shared/channels/officeFiles.ts';
import { isRecord } from '../../../../shared/records/looseValues.ts';

export const OWNER_ARG = '--tarvexbrd-office-owner=';
/**
 * Applies to either sign, both for screen positions and for areas of the page.
 */
export const MAX_COORD = 100_000;
/**
 * A command that is missing here is dropped by `readBoardMessage`, and the compiler doesn't report
 * the gap.
 */
export const EDITOR_COMMANDS: readonly OfficeEmbedCommand[] = ['save', 'saveAs', 'exportPdf', 'print'];

export type BoardMessage =
  | { type: 'bounds'; bounds: Rect }
  | { type: 'visible'; visible: boolean }
  | { type: 'close' }
  | { type: 'command'; name: OfficeEmbedCommand };
export type EditorMessage = { type: 'ready'; embedded: boolean } | { type: 'close-result'; ok: boolean };

export const ownerArg = (handle: number): string => `${OWNER_ARG}${handle}`;

/** Returns the handle of the board window, or null. */
export function ownerFromArgv(argv: readonly unknown[]): number | null {
  // Later arguments with the same prefix are ignored, even if this one turns out to be invalid.
  const argument = argv.find((value) => typeof value === 'string' && value.startsWith(OWNER_ARG));
  const digits = typeof argument === 'string' ? argument.slice(OWNER_ARG.length) : '';
  const handle = /^[1-9]\d{0,15}$/.test(digits) ? Number(digits) : 0;
  // Sixteen digits can exceed the largest safe integer: 9999999999999999 would be rounded to
  // another handle, so it gives null.
  return handle > 0 && Number.isSafeInteger(handle) ? handle : null;
}

/** Returns bounds in screen pixels that don't depend on the scale of the display. */
export function readBounds(value: unknown): Rect | null {
  if (!isRecord(value)) return null;
  const { x, y, width, height } = value;
  // Negative positions are valid, such as x = -1920 on a display to the left of the main one.
  // `isInteger` also refuses numeric strings, so `Number` converts nothing here.
  const isPlace = [x, y].every((part) => Number.isInteger(part) && Math.abs(Number(part)) <= MAX_COORD);
  const isSize = [width, height].every(
    (part) => Number.isInteger(part) && Number(part) >= 1 && Number(part) <= MAX_COORD,
  );
  return isPlace && isSize ? { x: Number(x), y: Number(y), width: Number(width), height: Number(height) } : null;
}

export function readBoardMessage(message: unknown): BoardMessage | null {
  if (!isRecord(message)) return null;
  const { type, visible, name } = message;
  const command = EDITOR_COMMANDS.find((known) => known === name);
  // Invalid bounds become null, match none of the cases below and so end as null.
  const bounds = type === 'bounds' ? readBounds(message.bounds) : null;
  if (bounds) return { type: 'bounds', bounds };
  if (type === 'visible' && typeof visible === 'boolean') return { type, visible };
  if (type === 'close') return { type };
  return type === 'command' && command ? { type, name: command } : null;
}

export function readEditorMessage(message: unknown): EditorMessage | null {
  if (!isRecord(message)) return null;
  const { type, embedded, ok } = message;
  if (type === 'ready' && typeof embedded === 'boolean') return { type, embedded };
  // `ok` must be a real boolean: a missing value is not read as a refusal, the whole message is
  // dropped.
  return type === 'close-result' && typeof ok === 'boolean' ? { type, ok } : null;
}

/**
 * Returns the area of the page that the editor covers. Null hides the editor. Returns undefined for an invalid value.
 */
export function readAreaRect(value: unknown): AreaRect | null | undefined {
  // Null is a request of its own here, so it must be handled before the check for a record.
  if (value === null) return null;
  if (!isRecord(value)) return undefined;
  const { x, y, width, height } = value;
  const parts = [x, y, width, height];
  // Fractions are allowed, unlike in `readBounds`. NaN fails the comparison and counts as invalid.
  if (!parts.every((part) => typeof part === 'number' && Math.abs(part) <= MAX_COORD)) return undefined;
  const area = { x: Number(x), y: Number(y), width: Number(width), height: Number(height) };
  // An area that has collapsed, such as one with width 0, hides the editor instead of being
  // refused.
  return area.width < 1 || area.height < 1 ? null : area;
}
