/**
 * Calculates the size of a table that two people have changed. It is stored beside the rows and columns: with the size of only
 * one version, the rows would shrink and hide their text.
 */
import type { BoardNode } from '../model.ts';
import { normalizeTable, type TableModel } from './tableModel.ts';

export const SIDES = [
  ['width', 'columnWidths'],
  ['height', 'rowHeights'],
] as const;

/** Gives the merged table room for the rows and columns of all versions. `base` is the one before both changes. */
export function withMergedSize(node: BoardNode, [base, ...edited]: readonly BoardNode[]): BoardNode {
  const sides = SIDES.flatMap(([side, tracks]) => {
    const sizeOf = ({ style }: BoardNode) => Number(style?.[side]);
    const tracksIn = ({ data }: BoardNode) => sumOf(readTable(data.table)?.[tracks] ?? []);
    if (!base || edited.some((version) => sizeOf(version) === sizeOf(base))) return [];
    const needed = (version: BoardNode, from: BoardNode) => (sizeOf(from) * tracksIn(version)) / tracksIn(from);
    // Otherwise, only rows or columns were added, or became larger. Sizes are rounded whenever that happens.
    const isResized = (version: BoardNode) => Math.abs(sizeOf(version) / needed(version, base) - 1) > 0.02;
    const size = Math.round(needed(node, edited.find(isResized) ?? base));
    return size > 0 ? [[side, size]] : [];
  });
  return sides.length ? { ...node, style: { ...node.style, ...Object.fromEntries(sides) } } : node;
}

export function readTable(value: unknown): TableModel | null {
  try {
    return value ? normalizeTable(value) : null;
  } catch {
    return null; // A newer version has created it, so its size can't be calculated.
  }
}

export const sumOf = (sizes: readonly number[]) => sizes.reduce((sum, size) => sum + size, 0);
