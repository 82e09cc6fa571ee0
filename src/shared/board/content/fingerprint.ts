/** Fingerprints to find out cheaply whether the content of a board has changed. */

import { messageOf } from '../../errors/codedError.ts';
import type { ProjectId } from '../../ids.ts';
import { isRecord, type LooseRecord } from '../../records/looseValues.ts';
import type { PlainValue } from '../model.ts';
import { hasBoardBodyFields, isBoardBodyLoaded } from '../rows/boardBodyLoadState.ts';
import { cloneBoardValue, isFrozenCopy, isSameValue } from './plainValues.ts';
import { type BoardBodySaveForm, toBoardBodySaveForm } from './storedForm.ts';

/** Returns whether an autosave is needed. */
export function hasBoardBodyChanged({
  boardId,
  storedBoard,
  ...live
}: { boardId: ProjectId | null; storedBoard: LooseRecord | null | undefined } & Partial<
  Record<keyof BoardBodySaveForm, unknown>
>): boolean {
  // A record without content can't be compared.
  if (!boardId || !storedBoard || !isBoardBodyLoaded(storedBoard) || !hasBoardBodyFields(storedBoard)) return false;
  try {
    // Unchanged nodes are the same objects, so comparing them is much faster than computing fingerprints.
    return storedBoard.id !== boardId || !isSameValue(toBoardBodySaveForm(storedBoard), toBoardBodySaveForm(live));
  } catch (error) {
    console.warn('[board:autosave] change fingerprint failed; saving defensively:', messageOf(error));
    return true;
  }
}

/** Contains the board's id and content, but not its planning, version or name. */
export function boardBodyFingerprint(boardId: unknown, body: unknown): string {
  const { nodes, edges, drawStrokesMap, flowStrokes, globalReferences, objectAnalysis } = toBoardBodySaveForm(body);
  const parts = [drawStrokesMap, flowStrokes, globalReferences, objectAnalysis].map(valueFingerprint);
  return textFingerprint(
    JSON.stringify([boardId ?? null, nodes.map(valueFingerprint), edges.map(valueFingerprint), ...parts]),
  );
}

const known = new WeakMap<object, string>();

/** Ignores the order of keys, because the server returns records with another order. */
export function valueFingerprint(value: unknown): string {
  const kept = isFrozenCopy(value) ? (value as object) : null;
  const before = kept && known.get(kept);
  if (before) return before;
  const fingerprint = textFingerprint(canonicalText(cloneBoardValue(value)));
  if (kept) known.set(kept, fingerprint);
  return fingerprint;
}

/** Returns two 53-bit hashes as 28 hexadecimal digits. */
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
