/**
 * Keyboard input of the board. Shortcuts are defined with their tools and actions; this file only adds movement keys.
 */
import { isSameValue } from '../../../shared/board/content/plainValues.ts';
import { readingOrderIds } from '../../../shared/board/geometry/readingOrder.ts';
import type { Point } from '../../../shared/board/model.ts';
import { widenedSelection } from '../../../shared/board/table/tableCommands.ts';
import { MAX_TABLE_COLUMNS, MAX_TABLE_ROWS } from '../../../shared/board/table/tableModel.ts';
import { actionContextOf, isActionPossible } from '../actions/boardAction.ts';
import { growSelection, nudgeSelection } from '../actions/selectionEdits.ts';
import { VIEW_ACTIONS } from '../actions/viewActions.ts';
import { type BoardCanvasCore, SELECT_TOOL } from '../canvas/canvas.ts';
import { selectionBounds } from '../canvas/selection.ts';
import { changeTable } from '../nodes/table/boardTables.ts';
import { isEditingText } from './isEditableTarget.ts';
import { matchesShortcut } from './shortcuts.ts';

const ARROWS: Readonly<Record<string, Point>> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
};
/** The distance of one arrow key press in board units, without and with Shift. */
const STEP = 1;
const LARGE_STEP = 16;
const PAN_STEP = 80;

/** Returns true if the board handled the key. */
export function handleBoardKey(canvas: BoardCanvasCore, event: KeyboardEvent): boolean {
  if (event.isComposing || isEditingText(event.target)) return false;
  return (
    selectAllCells(canvas, event) ||
    cellKey(canvas, event) ||
    moveKey(canvas, event) ||
    selectionKey(canvas, event) ||
    shortcutKey(canvas, event)
  );
}

function shortcutKey(canvas: BoardCanvasCore, event: KeyboardEvent): boolean {
  const context = actionContextOf(canvas);
  const action = canvas.features.actions.find(
    (candidate) =>
      isClipboardFree(candidate.id) &&
      matchesShortcut(event, candidate.shortcut) &&
      isActionPossible(candidate, context),
  );
  if (action) {
    action.run(context);
    return true;
  }
  const view = VIEW_ACTIONS.find(({ shortcut }) => matchesShortcut(event, shortcut));
  if (view) {
    view.run(canvas);
    return true;
  }
  const tool = event.repeat
    ? undefined
    : canvas.features.tools.find(({ shortcut }) => matchesShortcut(event, shortcut));
  if (!tool || !(context.editable || tool.readOnly) || tool.isAllowed?.(canvas) === false) return false;
  if (tool.run) tool.run(canvas);
  else canvas.setTool(tool.id);
  return true;
}

/** The browser sends clipboard events for these shortcuts, and only those contain the clipboard data. */
function isClipboardFree(id: string): boolean {
  return !['cut', 'copy', 'paste'].includes(id);
}

function moveKey(canvas: BoardCanvasCore, event: KeyboardEvent): boolean {
  const arrow = ARROWS[event.key];
  if (!arrow || event.ctrlKey || event.metaKey) return false;
  const { selection } = canvas.state.getState();
  const isFree = selection.nodes.size + selection.strokes.size > 0;
  const step = isFree ? (event.shiftKey ? LARGE_STEP : STEP) : -PAN_STEP;
  const travel = { x: arrow.x * step, y: arrow.y * step };
  if (!isFree) {
    const { x, y, zoom } = canvas.viewport.get();
    canvas.viewport.set({ x: x + travel.x, y: y + travel.y, zoom });
  } else if (event.altKey) growSelection(canvas, travel);
  else nudgeSelection(canvas, travel);
  return true;
}

/**
 * Tab selects the next node in reading order if one is selected. Escape clears the selection, so that Tab moves the
 * focus again.
 */
function selectionKey(canvas: BoardCanvasCore, event: KeyboardEvent): boolean {
  const { scene, selection, tool, editing } = canvas.state.getState();
  if (event.key === 'Escape') {
    // The focus is outside of the open text, for example on a zoom button. If the text stayed open, the next shortcut would
    // be added to it.
    if (editing !== null) {
      canvas.editText(null);
      return true;
    }
    const isBusy = tool !== SELECT_TOOL || selection.nodes.size + selection.edges.size + selection.strokes.size > 0;
    if (tool !== SELECT_TOOL) canvas.setTool(SELECT_TOOL);
    else canvas.select({});
    return isBusy;
  }
  const [current] = selection.nodes;
  if (event.key !== 'Tab' || !current) return false;
  const order = readingOrderIds(scene.items);
  const next = order[(order.indexOf(current) + (event.shiftKey ? order.length - 1 : 1)) % order.length];
  if (!next) return false;
  canvas.select({ nodes: [next] });
  const bounds = selectionBounds(scene, [], canvas.state.getState().selection);
  if (bounds) canvas.viewport.reveal(bounds);
  return true;
}

/**
 * While table cells are selected, the first Ctrl+A only selects the whole table. Otherwise, a user who wants to clear the
 * table with Delete would delete everything on the board.
 */
function selectAllCells(canvas: BoardCanvasCore, event: KeyboardEvent): boolean {
  const { cells } = canvas.state.getState();
  if (!cells || !matchesShortcut(event, 'Mod+A')) return false;
  canvas.selectCells(cells.nodeId, { row: 0, column: 0, endRow: MAX_TABLE_ROWS, endColumn: MAX_TABLE_COLUMNS });
  return !isSameValue(canvas.state.getState().cells?.selection, cells.selection);
}

/** While table cells are selected, the keys work as in a spreadsheet. */
function cellKey(canvas: BoardCanvasCore, event: KeyboardEvent): boolean {
  const { cells } = canvas.state.getState();
  if (!cells || event.ctrlKey || event.metaKey || event.altKey) return false;
  const run = (command: Parameters<typeof changeTable>[2]) => {
    changeTable(canvas, cells.nodeId, command);
    return true;
  };
  const arrow = /^Arrow(Left|Right|Up|Down)$/.exec(event.key)?.[1]?.toLowerCase();
  if (arrow && event.shiftKey) {
    canvas.selectCells(cells.nodeId, widenedSelection(cells.selection, arrow));
    return true;
  }
  if (arrow) return run({ action: arrow as 'left' });
  if (event.key === 'Tab') return run({ action: event.shiftKey ? 'previous' : 'next' });
  if (event.key === 'Enter' || event.key === 'F2') return run({ action: 'edit' });
  if (event.key === 'Delete' || event.key === 'Backspace') return run({ action: 'clear-cells' });
  if (event.key === 'Escape') {
    canvas.state.setState({ cells: null });
    return true;
  }
  return false;
}
