/** Tells cheaply whether two board bodies hold the same. */

import { messageOf } from '../../errors/codedError.ts';
import { isRecord, type LooseRecord } from '../../records/looseValues.ts';
import type { PlainValue } from '../model.ts';
import { hasBoardBodyFields, isBoardBodyLoaded } from '../rows/boardBodyLoadState.ts';
import { cloneBoardValue, isSettled } from './plainValues.ts';
import { type BoardBodySaveForm, toBoardBodySaveForm } from './storedForm.ts';

/** Asked before an autosave: false means that nothing is written. */
export function hasBoardBodyChanged({
  boardId,
  storedBoard,
  ...live
}: { boardId: string | null; storedBoard: LooseRecord | null | undefined } & Partial<
  Record<keyof BoardBodySaveForm, unknown>
>): boolean {
  // A record of metadata says nothing about the body, so it is never taken for an older one.
  if (!boardId || !storedBoard || !isBoardBodyLoaded(storedBoard) || !hasBoardBodyFields(storedBoard)) return false;
  try {
    const storedBoardFingerprint = boardBodyFingerprint(storedBoard.id, storedBoard);
    return storedBoardFingerprint !== boardBodyFingerprint(boardId, live);
  } catch (error) {
    console.warn('[board:autosave] change fingerprint failed; saving defensively:', messageOf(error));
    return true;
  }
}

/** Covers the board's id and the six fields of the save form: no planning, no version, no name. */
export function boardBodyFingerprint(boardId: unknown, body: unknown): string {
  const { nodes, edges, drawStrokesMap, flowStrokes, globalReferences, objectAnalysis } = toBoardBodySaveForm(body);
  const parts = [drawStrokesMap, flowStrokes, globalReferences, objectAnalysis].map(valueFingerprint);
  return textFingerprint(
    JSON.stringify([boardId ?? null, nodes.map(valueFingerprint), edges.map(valueFingerprint), ...parts]),
  );
}

const known = new WeakMap<object, string>();

/** The order of keys does not count: the server gives records back in an order of its own. */
export function valueFingerprint(value: unknown): string {
  const kept = isSettled(value) ? (value as object) : null;
  const before = kept && known.get(kept);
  if (before) return before;
  const fingerprint = textFingerprint(canonicalText(cloneBoardValue(value)));
  if (kept) known.set(kept, fingerprint);
  return fingerprint;
}

/** Two 53-bit hashes in 28 hexadecimal digits. */
export function textFingerprint(text: string): string {
  return hash53(text, 0x9e3779b9) + hash53(text, 0x85ebca6b);
}

function canonicalText(value: PlainValue): string {
  if (Array.isArray(value)) return `[${value.map(canonicalText).join()}]`;
  if (!isRecord(value)) return JSON.stringify(value);
  const record = value as { [key: string]: PlainValue };
  const fields = Object.keys(record)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${canonicalText(record[key] as PlainValue)}`);
  return `{${fields.join()}}`;
}

function hash53(text: string, seed: number): string {
  let h1 = 0xdeadbeef ^ seed;
  let h2 = 0x41c6ce57 ^ seed;
  for (let index = 0; index < text.length; index += 1) {
    const unit = text.charCodeAt(index);
    h1 = Math.imul(h1 ^ unit, 0x9e3779b1);
    h2 = Math.imul(h2 ^ unit, 0x5f356495);
  }
  h1 = Math.imul(h1 ^ (h1 >>> 16), 0x85ebca6b) ^ Math.imul(h2 ^ (h2 >>> 13), 0xc2b2ae35);
  h2 = Math.imul(h2 ^ (h2 >>> 16), 0x85ebca6b) ^ Math.imul(h1 ^ (h1 >>> 13), 0xc2b2ae35);
  return ((h2 & 0x1fffff) * 2 ** 32 + (h1 >>> 0)).toString(16).padStart(14, '0');
}
