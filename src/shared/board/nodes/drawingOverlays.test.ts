/*
 * Runs the size check for overlays through a table of cases: none, accepted, too large on its own,
 * and too large together with the others on the board.
 */
import { expect, test } from 'vitest';
import { node } from '../testBoards.ts';
import { checkDrawingOverlay } from './drawingOverlays.ts';

const overlayOf = (length: number) => ({ points: 'x'.repeat(length) });
/**
 * Each overlay has 499,913 characters as JSON, so eight stay just below the limit of 4,000,000 and
 * any sizeable addition exceeds it.
 */
const full = Array.from({ length: 8 }, (_, index) => node(`n${index}`, { data: { drawingEdit: overlayOf(499_900) } }));

test.each([
  ['no overlay', null, {}, null],
  ['an overlay on an empty board', overlayOf(10), {}, null],
  ['an overlay that is too large', overlayOf(600_000), {}, 'overlay_too_large'],
  ['an overlay on a full board', overlayOf(400_000), { nodes: full }, 'board_full'],
  ['a new overlay instead of an old one', overlayOf(400_000), { nodes: full, replacingNodeId: 'n3' }, null],
])('checks %s', (_, overlay, { nodes, ...options }: { nodes?: typeof full; replacingNodeId?: string }, reason) => {
  expect(checkDrawingOverlay(overlay, nodes, options)).toEqual({ drawingEdit: reason ? null : overlay, reason });
});
