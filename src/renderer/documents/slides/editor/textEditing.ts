/** Edits texts inside of objects, such as table cells, in a text field over the canvas. */
import { type FabricObject, Group, IText, Point, util } from 'fabric';
import type { StoreApi } from 'zustand';
import {
  applyTableCommand,
  fitsTable,
  isRowAwaited,
  pasteStart,
  type TableBlock,
  type TableCommand,
} from '../../../../shared/board/table/tableCommands.ts';
import type { TableKeyCommand } from '../../../../shared/board/table/tableInput.ts';
import {
  cellIndex,
  EMPTY_CELL,
  expandRectToMerges,
  normalizeTableSelection,
  type TableModel,
  type TableRect,
  type TableSelection,
  visibleTableCells,
} from '../../../../shared/board/table/tableModel.ts';
import { isLetter } from '../../../board/keyboard/isEditableTarget.ts';
import { isBubble, isLocked, replaceParts } from '../canvas/controls.ts';
import type { SlideCanvas } from '../canvas/slideCanvas.ts';
import { changedBubble, speechBubbleParts } from '../objects/bubble.ts';
import type { MarkupStyle } from '../objects/style.ts';
import { changedTable, tableCellBoxes, withTextSize } from '../objects/table.ts';
import { createText } from '../tools/drawingTools.ts';
import { leaveTextField } from './leaveTextField.ts';
import { type CharacterLook, updateReview } from './selectionRecord.ts';

export interface OpenText {
  /** Differs for each opened text, also for two cells that appear at the same place because the view has moved. */
  key: number;
  text: string;
  label: 'table.cell' | 'object.text' | 'review.memo';
  /** In screen pixels, from the top left corner of the canvas. */
  left: number;
  top: number;
  width: number;
  height: number;
  fontSize: number;
  align: string;
  done: (text: string) => void;
  /** True for a new shape or table, until the first letter is typed. All other keys then go to the canvas. */
  isWaiting?: boolean;
  /** True if the user goes on typing. Otherwise, the text is selected, and the next letters replace it. */
  isContinued?: boolean;
  /** Only for tables. Call `done` first if the text was changed. */
  cell?: OpenCell;
  /** Only for the first text of a shape, which is not an object yet. */
  letters?: MarkupStyle;
  toggleLetters?: (look: CharacterLook) => void;
}

export interface OpenCell {
  selection: TableSelection;
  /** Opens another cell. */
  move(direction: CellDirection): void;
  /** Returns whether the table has enough room for these cells, from this one on. */
  canPaste(cells: TableBlock): boolean;
  /** Fills the cells from this one on. */
  paste(cells: TableBlock): void;
  /**
   * Opens the cell again after an undo step, which replaces the table. Otherwise, the next letters would choose tools. If
   * the step has removed a new row, this opens the cell that was open before the row was added.
   */
  reopenAfter(step: () => Promise<void>, options: { isUndo: boolean }): Promise<void>;
}

export type CellDirection = Extract<TableKeyCommand, { type: 'move' }>['direction'];

interface TextState {
  style: MarkupStyle;
  openText: OpenText | null;
  /** The selected cells of the selected table. */
  cells: TableSelection | null;
  /** The cell that closed because another element took the focus, for example the list of fonts. */
  pausedCell: OpenText | null;
}

interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** The place of the text field inside of its object. */
interface OpenPlace {
  object: FabricObject;
  box: Box;
  fontSize: number;
}

/** Used if no cells are selected: new rows and columns are then added at the end, and a color applies to all cells. */
const WHOLE_TABLE = { mode: 'table' };
const LINE_HEIGHT = 1.16;
/** As a multiple of the height of the pin. */
const COMMENT_WIDTH = 6;
const CELL_COLOR = 'rgba(79,127,232,0.18)';

export function createTextEditing(surface: SlideCanvas, store: Pick<StoreApi<TextState>, 'getState' | 'setState'>) {
  const { canvas } = surface;
  let openedCount = 0;
  let opened: OpenPlace | null = null;
  /** The cells that were open or selected before a step that has added or removed rows or columns. */
  const cellsBefore = new WeakMap<object, TableSelection>();

  function edit(object: FabricObject, at?: Point): void {
    if (isLocked(object) || surface.page()?.isReadOnly) return;
    if (object instanceof IText) {
      canvas.setActiveObject(object);
      object.enterEditing();
      object.selectAll();
    } else if (isBubble(object)) openBubble(object);
    else if (isTable(object)) {
      const cell = at && cellAt(object, at);
      openCell(object, cell?.row ?? 0, cell?.column ?? 0);
    } else {
      // Imported shapes also have other parts, such as arrowheads.
      const label = surface.ownObjects().find((part) => part instanceof IText && part.sornLabelOf === object.id);
      if (label) edit(label);
      else if (object.sornTool === 'shape') openLabel(object);
    }
  }

  function openBubble(bubble: Group): void {
    const words = speechBubbleParts(bubble)?.text;
    if (!words) return;
    const { left, top, width, height, fontSize, text } = words;
    open(
      bubble,
      { left: left - width / 2, top: top - height / 2, width, height },
      {
        text: text.trim(),
        label: 'review.memo',
        fontSize,
        align: 'left',
        done(written) {
          if (bubble.sornReview) return updateReview(surface, bubble, { memo: written });
          const next = changedBubble(bubble, { text: written, page: surface.page() });
          if (next) replaceParts(bubble, next);
          surface.commit();
        },
      },
    );
  }

  /** Lets the user type into a shape or table that was just drawn, or write the comment of a new pin. */
  function awaitText(object: FabricObject): void {
    if (isTable(object)) openCell(object, 0, 0, true);
    else if (object.sornReview) openComment(object);
    else openLabel(object, true);
  }

  /** A pin only shows its number, so the field is beside it. */
  function openComment(pin: FabricObject): void {
    const { width, height } = pin;
    open(
      pin,
      { left: width / 2, top: -height / 2, width: height * COMMENT_WIDTH, height },
      {
        text: '',
        label: 'review.memo',
        fontSize: height / 2,
        align: 'left',
        isWaiting: true,
        done: (memo) => void (memo.trim() && updateReview(surface, pin, { memo })),
      },
    );
  }

  /** Shapes have no text of their own, so it becomes an object in front of them. */
  function openLabel(object: FabricObject, isWaiting = false): void {
    let { style } = store.getState();
    const { width } = object;
    const height = style.fontSize * LINE_HEIGHT;
    open(
      object,
      { left: -width / 2, top: -height / 2, width, height },
      {
        text: '',
        label: 'object.text',
        fontSize: style.fontSize,
        align: 'center',
        isWaiting,
        letters: style,
        toggleLetters(look) {
          style = { ...style, [look]: !style[look] };
          const { openText } = store.getState();
          if (openText) store.setState({ openText: { ...openText, letters: style } });
        },
        done(text) {
          if (!text.trim()) return;
          const words = createText(text, { left: 0, top: 0, width: width * object.scaleX }, style);
          words.set({ textAlign: 'center', angle: object.angle, sornLabelOf: object.id });
          words.setPositionByOrigin(object.getCenterPoint(), 'center', 'center');
          surface.add(words);
          surface.select([words]);
          surface.commit();
        },
      },
    );
  }

  /** The row after the last one is added when the user writes into it. */
  function openCell(object: Group, row: number, column: number, isWaiting = false): void {
    const box = tableCellBoxes(object).findLast((cell) => cell.column === column && cell.row <= row);
    const table = object.sornTable;
    if (!box || !table) return;
    const isNewRow = row === table.rows;
    if (isNewRow) box.top += box.height;
    const cell = table.cells[cellIndex(table, row, column)];
    const look = cell ?? table.cells[cellIndex(table, box.row, column)];
    const opened: TableSelection = {
      ...withMerges(table, { row, column, endRow: row, endColumn: column }),
      mode: 'cell',
    };
    // Until the user types, Delete removes the new table, and not only the text of a cell.
    if (!isWaiting) store.setState({ cells: opened });
    canvas.requestRenderAll();
    let current = object;
    let returnTo = opened;
    open(object, box, {
      text: cell?.text ?? '',
      label: 'table.cell',
      fontSize: look?.fontSize ?? 14,
      align: look?.textAlign ?? 'left',
      isWaiting,
      done(text) {
        if (isNewRow) current = changeTable(current, { action: 'insert-row' }, opened) ?? current;
        // The selection may have changed since. Without a cell, the text would overwrite the whole table.
        current = changeTable(current, { action: 'change-cells', payload: { text } }, opened) ?? current;
      },
      cell: {
        selection: isNewRow ? { ...opened, row: box.row, endRow: box.row } : opened,
        move(direction) {
          const { rows, cells } = current.sornTable ?? table;
          // As on boards, Enter adds a row if the last one was empty and the user has written into it.
          const isFilled = !cell?.text && !!cells[cellIndex(table, row, column)]?.text;
          const action = direction === 'down' && isFilled && opened.endRow === rows - 1 ? 'insert-row' : direction;
          const moved = applyTableCommand(current.sornTable, { row, column }, { action });
          if (!moved && direction === 'down') {
            // As on boards, Enter ends the correction of the last row, and the next text needs a new one.
            const entered = { ...opened, mode: 'entered' } as const;
            store.setState({ cells: entered });
            openCell(current, isRowAwaited(current.sornTable ?? table, entered) ? rows : row, column, true);
            return continueText();
          }
          if (!moved) {
            // There is no further cell, so this one stays open.
            openCell(current, row, column);
            return continueText();
          }
          if (moved.model.rows > rows) current = changeTable(current, { action }, opened) ?? current;
          showCell(current, moved.selection);
          openCell(current, moved.selection.row, moved.selection.column);
        },
        canPaste: (cells) => fitsTable(cells, opened),
        paste(cells) {
          // The new row is still missing if the user has removed its text again.
          const isRowMissing = row === current.sornTable?.rows;
          const target: TableSelection = isRowMissing ? { ...opened, mode: 'entered' } : opened;
          current = changeTable(current, { action: 'paste-cells', payload: cells }, target) ?? current;
          openCell(current, row, column);
        },
        async reopenAfter(step, { isUndo }) {
          const before = isUndo ? cellsBefore.get(surface.latestStep()) : undefined;
          // The next Ctrl+Z can arrive before that cell is open.
          returnTo = before ?? returnTo;
          await step();
          const next = surface.ownObjects().find(({ id }) => id === current.id);
          if (!next || !isTable(next) || !next.sornTable) return store.setState({ openText: null });
          canvas.setActiveObject(next);
          const place = normalizeTableSelection(returnTo, next.sornTable);
          openCell(next, place.row, place.column);
          if (before) continueText();
        },
      },
    });
  }

  function open(object: FabricObject, box: Box, field: Omit<OpenText, keyof Box | 'key'>): void {
    openedCount += 1;
    opened = { object, box, fontSize: field.fontSize };
    store.setState({ openText: { ...field, ...placeOnScreen(opened), key: openedCount }, pausedCell: null });
  }

  /** Places the caret after the text. Otherwise, the next letters would replace it. */
  function continueText(): void {
    const { openText } = store.getState();
    if (openText) store.setState({ openText: { ...openText, isContinued: true } });
  }

  /** Moves the open text field with the canvas, so that the user can scroll and go on typing. */
  function followView(): void {
    const { openText } = store.getState();
    if (!openText || !opened) return;
    if (canvas.getObjects().includes(opened.object)) {
      store.setState({ openText: { ...openText, ...placeOnScreen(opened) } });
    } else {
      // Another page is shown.
      leaveTextField();
      store.setState({ openText: null });
    }
  }

  const placeOnScreen = ({ object, box, fontSize }: OpenPlace) => ({
    ...placeOf(object, box),
    fontSize: fontSize * scaleOf(object),
  });

  const scaleOf = (object: FabricObject) => object.getObjectScaling().x * canvas.getZoom();

  /** Converts a box inside of an object into screen pixels. */
  function placeOf(object: FabricObject, box: Box): Box {
    const corner = new Point(box.left, box.top)
      .transform(object.calcTransformMatrix())
      .transform(canvas.viewportTransform);
    const scale = scaleOf(object);
    return { left: corner.x, top: corner.y, width: box.width * scale, height: box.height * scale };
  }

  /** Moves the view if the cell is outside of it, for example in a new row below the window. */
  function showCell(object: Group, { row, column }: TableSelection): void {
    const box = tableCellBoxes(object).find((cell) => cell.row === row && cell.column === column);
    if (box) show(object, box);
  }

  function show(object: FabricObject, box: Box): void {
    const { left, top, width, height } = placeOf(object, box);
    const [x, y] = [distanceIntoView(left, width, canvas.width), distanceIntoView(top, height, canvas.height)];
    if (x !== 0 || y !== 0) surface.view.pan(x, y);
  }

  function changeTable(object: Group, command: TableCommand, cells = store.getState().cells): Group | null {
    const { sornTable: before } = object;
    if (!before) return null;
    const fontSize = before.cells.find((cell) => cell !== null)?.fontSize ?? EMPTY_CELL.fontSize;
    const state = applyTableCommand(withTextSize(before, fontSize), cells ?? WHOLE_TABLE, command);
    if (!state) return null;
    const next = changedTable(object, withTextSize(state.model, fontSize));
    // The selection changes for a moment, which resets these.
    const { pausedCell } = store.getState();
    surface.replace(object, next);
    if (surface.selected().includes(next)) store.setState({ cells: cells && state.selection, pausedCell });
    // While the user drags in the color picker, each color would otherwise become an undo step.
    const isLook = command.action === 'change-cells' && command.payload.text === undefined;
    surface.commit(isLook ? `${next.id} ${Object.keys(command.payload)}` : undefined);
    const { rows, columns } = state.model;
    if (cells && (rows !== before.rows || columns !== before.columns)) cellsBefore.set(surface.latestStep(), cells);
    return next;
  }

  // A click on the selected table opens a cell. With Shift, it selects all cells between that one and the last one.
  let pressed: FabricObject | null = null;
  canvas.on('mouse:down:before', () => {
    pressed = canvas.getActiveObject() ?? null;
    store.setState({ pausedCell: null });
  });
  canvas.on('mouse:up', ({ target, isClick, scenePoint, e }) => {
    // A right click opens the context menu instead.
    if ('button' in e && e.button !== 0) return;
    if (!isClick || !target || target !== pressed || !isTable(target) || !target.sornTable) return;
    const from = store.getState().cells;
    if (!e.shiftKey || !from) return edit(target, scenePoint);
    const cell = cellAt(target, scenePoint);
    if (!cell) return;
    const { row, column } = cell;
    const rect = {
      row: Math.min(row, from.row),
      column: Math.min(column, from.column),
      endRow: Math.max(row, from.endRow),
      endColumn: Math.max(column, from.endColumn),
    };
    store.setState({ cells: { ...withMerges(target.sornTable, rect), mode: 'cell' } });
    canvas.requestRenderAll();
  });
  canvas.on('after:render', ({ ctx }) => {
    const { cells } = store.getState();
    const table = canvas.getActiveObject();
    if (!cells || !table || !isTable(table) || ctx !== canvas.getContext()) return;
    ctx.save();
    ctx.scale(canvas.getRetinaScaling(), canvas.getRetinaScaling());
    ctx.transform(...canvas.viewportTransform);
    ctx.transform(...table.calcTransformMatrix());
    ctx.fillStyle = CELL_COLOR;
    for (const cell of tableCellBoxes(table)) {
      if (isInside(cell, cells)) ctx.fillRect(cell.left, cell.top, cell.width, cell.height);
    }
    ctx.restore();
  });

  return {
    edit,
    awaitText,
    followView,
    /** Returns false if the object of the open text was removed, for example by an undo step. */
    isOnCanvas: () => opened !== null && canvas.getObjects().includes(opened.object),
    /** If cells are selected, the menu would otherwise cut these instead of the one under the pointer. */
    selectCellForMenu(object: FabricObject, at: Point): void {
      const { cells } = store.getState();
      const cell = cells && isTable(object) && cellAt(object, at);
      if (!cell || !object.sornTable || isInside(cell, cells)) return;
      const { row, column } = cell;
      const chosen = withMerges(object.sornTable, { row, column, endRow: row, endColumn: column });
      store.setState({ cells: { ...chosen, mode: 'cell' } });
      canvas.requestRenderAll();
    },
    /** Call it when the user types, because the text may have been scrolled out of view. */
    showOpenText: () => opened && show(opened.object, opened.box),
    changeSelectedTable(command: TableCommand): void {
      const [object] = surface.selected();
      if (object && isTable(object) && !isLocked(object)) changeTable(object, command);
    },
    /**
     * Pastes into the selected cells, or into a new table. Returns false if there are none, or if the table would have too many
     * cells.
     */
    pasteCells(block: TableBlock): boolean {
      const { cells, openText } = store.getState();
      const target = cells ?? openText?.cell?.selection;
      const [object] = surface.selected();
      if (!target || !object || !isTable(object) || !object.sornTable || isLocked(object)) return false;
      const { row, column } = pasteStart(object.sornTable, target);
      if (!fitsTable(block, { row, column })) return false;
      const next = changeTable(object, { action: 'paste-cells', payload: block }, target);
      if (!next) return true;
      // Without an open cell, the next letters would choose tools. The pasted cells stay selected, for example for a color.
      const { cells: pasted } = store.getState();
      openCell(next, row, column);
      store.setState({ cells: pasted });
      return true;
    },
    /**
     * Opens the paused cell again. Otherwise, the next letters would choose tools. Returns false if there is none.
     * `pressed` is the key that the user pressed while another element had the focus.
     */
    continueCell(pressed?: KeyboardEvent): boolean {
      if (!store.getState().pausedCell) return false;
      // A font size above the limit is corrected when its field loses the focus, which replaces the table.
      leaveTextField();
      const { cells, pausedCell } = store.getState();
      const [object] = surface.selected();
      if (!pausedCell?.cell || !object || !isTable(object) || !object.sornTable || isLocked(object)) return false;
      // Delete removes a new table.
      if (pausedCell.isWaiting && pressed && !isLetter(pressed)) return false;
      const { row, column } = normalizeTableSelection(cells ?? pausedCell.cell.selection, object.sornTable);
      openCell(object, row, column, pausedCell.isWaiting);
      continueText();
      return true;
    },
  };
}

function isTable(object: FabricObject): object is Group {
  return object instanceof Group && object.sornTable !== undefined;
}

/** Returns 0 if the whole length is visible. If it is longer than the view, its start is shown. */
function distanceIntoView(start: number, length: number, room: number): number {
  if (start < 0) return -start;
  return start + length > room ? Math.max(room - start - length, -start) : 0;
}

const withMerges = (table: TableModel, cells: TableRect) => expandRectToMerges(cells, visibleTableCells(table));

function isInside({ row, column }: Pick<TableRect, 'row' | 'column'>, cells: TableRect): boolean {
  return row >= cells.row && row <= cells.endRow && column >= cells.column && column <= cells.endColumn;
}

function cellAt(table: Group, place: Point) {
  const { x, y } = place.transform(util.invertTransform(table.calcTransformMatrix()));
  return tableCellBoxes(table).find(
    ({ left, top, width, height }) => x >= left && y >= top && x <= left + width && y <= top + height,
  );
}
