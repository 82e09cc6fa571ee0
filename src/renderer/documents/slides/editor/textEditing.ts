/** Edits texts inside of objects, such as table cells, in a text field over the canvas. */
import { type FabricObject, Group, IText, Point, type Textbox, util } from 'fabric';
import type { StoreApi } from 'zustand';
import {
  applyTableCommand,
  fitsTable,
  moveTableSelection,
  type TableBlock,
  type TableCommand,
} from '../../../../shared/board/table/tableCommands.ts';
import type { TableKeyCommand } from '../../../../shared/board/table/tableInput.ts';
import {
  cellIndex,
  EMPTY_CELL,
  expandRectToMerges,
  type TableCell,
  type TableModel,
  type TableRect,
  type TableSelection,
  visibleTableCells,
} from '../../../../shared/board/table/tableModel.ts';
import { isBubble, isLocked, replaceParts } from '../canvas/controls.ts';
import type { SlideCanvas } from '../canvas/slideCanvas.ts';
import { changedBubble, speechBubbleParts } from '../objects/bubble.ts';
import type { MarkupStyle } from '../objects/style.ts';
import { redrawTable, tableCellBoxes, textColorOf, withTextSize } from '../objects/table.ts';
import { createText } from '../tools/drawingTools.ts';
import { redrawReview } from './selectionRecord.ts';

/** The text field over an object. */
export interface OpenText {
  /** Differs for each opened text, also for two cells that appear at the same place because the view has moved. */
  key: number;
  text: string;
  /** Otherwise, the caret is at the end. */
  isSelected: boolean;
  isCell: boolean;
  /** In screen pixels, from the top left corner of the canvas. */
  box: Box;
  letters: Letters;
}

interface Letters extends Pick<TableCell, 'fontFamily' | 'fontSize' | 'fontStyle' | 'underline' | 'textAlign'> {
  fontWeight: string | number;
  /** Only for cells. */
  color?: string;
  background?: string;
}

export type CellDirection = Extract<TableKeyCommand, { type: 'move' }>['direction'];

interface TextState {
  style: MarkupStyle;
  openText: OpenText | null;
  /** The selected cells of the selected table. */
  cells: TableSelection | null;
}

interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** The text that the user is writing. It stays open while the user changes its look or the view. */
interface Writing extends Pick<OpenText, 'key' | 'text' | 'isSelected'> {
  object: Group;
  /** Null for bubbles. */
  cell: TableSelection | null;
  /** What the user has typed since the text was last put into the object. */
  typed: string | null;
}

/** Used if no cells are selected: new rows and columns are then added at the end, and a color applies to all cells. */
const WHOLE_TABLE = { mode: 'table' };
const CELL_COLOR = 'rgba(79,127,232,0.18)';

export function createTextEditing(surface: SlideCanvas, store: Pick<StoreApi<TextState>, 'getState' | 'setState'>) {
  const { canvas } = surface;
  let openedCount = 0;
  let writing: Writing | null = null;

  function edit(object: FabricObject, at?: Point): void {
    if (isLocked(object) || surface.page()?.isReadOnly) return;
    if (object instanceof IText) {
      canvas.setActiveObject(object);
      object.enterEditing();
      object.selectAll();
    } else if (isBubble(object)) {
      const text = speechBubbleParts(object)?.text.text;
      if (text !== undefined) open({ object, cell: null, text: text.trim(), isSelected: true });
    } else if (isTable(object)) {
      const cell = at && cellAt(object, at);
      openCell(object, cell?.row ?? 0, cell?.column ?? 0);
    } else {
      // Imported shapes also have other parts, such as arrowheads.
      const label = surface.ownObjects().find((part) => part instanceof IText && part.sornLabelOf === object.id);
      if (label) edit(label);
      else if (object.sornTool === 'shape') addLabel(object);
    }
  }

  /** Shapes have no text of their own, so it is an object in front of them. */
  function addLabel(shape: FabricObject): void {
    const { x: left, y: top } = shape.getCenterPoint();
    const place = { left, top, width: shape.getScaledWidth() };
    const label = createText('', place, store.getState().style);
    label.set({ originX: 'center', originY: 'center', textAlign: 'center', angle: shape.angle, sornLabelOf: shape.id });
    surface.add(label);
    edit(label);
  }

  function openCell(object: Group, row: number, column: number, isSelected = true): void {
    const table = object.sornTable;
    if (!table) return;
    const cell = cellsIn(table, { row, column, endRow: row, endColumn: column });
    open({ object, cell, text: table.cells[cellIndex(table, row, column)]?.text ?? '', isSelected });
    store.setState({ cells: cell });
    canvas.requestRenderAll();
  }

  function open(next: Omit<Writing, 'key' | 'typed'>): void {
    close();
    canvas.setActiveObject(next.object);
    openedCount += 1;
    writing = { ...next, key: openedCount, typed: null };
    showField();
  }

  /** Moves the text field with its object and the view, and shows the current look of the text. */
  function showField(): void {
    const place = writing && placeInObject(writing);
    if (!writing || !place) return;
    const { key, text, isSelected, object, cell } = writing;
    const { box, letters } = place;
    const corner = new Point(box.left, box.top)
      .transform(object.calcTransformMatrix())
      .transform(canvas.viewportTransform);
    const scale = object.getObjectScaling().x * canvas.getZoom();
    store.setState({
      openText: {
        ...{ key, text, isSelected, isCell: cell !== null },
        box: { left: corner.x, top: corner.y, width: box.width * scale, height: box.height * scale },
        letters: { ...letters, fontSize: letters.fontSize * scale },
      },
    });
  }

  /** Puts the typed text into its object. The text stays open. */
  function applyText(): void {
    if (!writing || writing.typed === null) return;
    const { object, cell, typed: text } = writing;
    writing.typed = null;
    if (cell) changeTable(object, { action: 'change-cells', payload: { text } }, cell);
    else if (object.sornReview) redrawReview(surface, object, { ...object.sornReview, memo: text }, text);
    else {
      const next = changedBubble(object, { text, page: surface.page() });
      if (next) replaceParts(object, next);
    }
    // The object grows with its text.
    showField();
    canvas.requestRenderAll();
  }

  /** Ends the open text, which becomes an undo step. Returns false if there is none. */
  function close(): boolean {
    if (!writing) return false;
    applyText();
    writing = null;
    store.setState({ openText: null });
    surface.commit();
    return true;
  }
  for (const change of ['selection:cleared', 'selection:updated'] as const) {
    canvas.on(change, () => canvas.getActiveObject() !== writing?.object && close());
  }

  /** Returns the cells that are selected afterwards, or nothing if the command isn't possible. */
  function changeTable(table: Group, command: TableCommand, cells: TableSelection | null) {
    const { sornTable: before } = table;
    if (!before) return null;
    const fontSize = before.cells.find((cell) => cell !== null)?.fontSize ?? EMPTY_CELL.fontSize;
    const state = applyTableCommand(withTextSize(before, fontSize), cells ?? WHOLE_TABLE, command);
    if (state) redrawTable(table, withTextSize(state.model, fontSize));
    return state?.selection;
  }

  function changeSelectedTable(command: TableCommand): void {
    const [object] = surface.selected();
    if (!object || !isTable(object) || isLocked(object)) return;
    applyText();
    const { cells } = store.getState();
    const selection = changeTable(object, command, cells);
    if (!selection) return;
    store.setState({ cells: cells && selection });
    // While the user drags in the color picker, each color would otherwise become an undo step.
    const isLook = command.action === 'change-cells' && command.payload.text === undefined;
    surface.commit(isLook ? `${object.id} ${Object.keys(command.payload)}` : undefined);
    // After a new row, for example, the user goes on writing there.
    if (writing && !isLook) openCell(object, selection.row, selection.column, false);
  }

  // A click on the selected table opens a cell. With Shift, it selects all cells between that one and the last one.
  let pressed: FabricObject | null = null;
  canvas.on('mouse:down:before', () => {
    pressed = canvas.getActiveObject() ?? null;
  });
  canvas.on('mouse:up', ({ target, isClick, scenePoint, e }) => {
    // A right click opens the context menu instead.
    if ('button' in e && e.button !== 0) return;
    if (!isClick || !target || target !== pressed || !isTable(target) || !target.sornTable) return;
    const from = store.getState().cells;
    if (!e.shiftKey || !from) return edit(target, scenePoint);
    const cell = cellAt(target, scenePoint);
    if (!cell) return;
    const rect = {
      row: Math.min(cell.row, from.row),
      column: Math.min(cell.column, from.column),
      endRow: Math.max(cell.row, from.endRow),
      endColumn: Math.max(cell.column, from.endColumn),
    };
    store.setState({ cells: cellsIn(target.sornTable, rect) });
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
    for (const { row, column, left, top, width, height } of tableCellBoxes(table)) {
      const isChosen = row >= cells.row && row <= cells.endRow && column >= cells.column && column <= cells.endColumn;
      if (isChosen) ctx.fillRect(left, top, width, height);
    }
    ctx.restore();
  });

  return {
    edit,
    showField,
    apply: applyText,
    close,
    /** Call it with each typed letter. */
    type(text: string): void {
      if (writing) writing.typed = text;
      // The text is saved while the user is still writing, so that a crash does not lose it.
      surface.changed();
    },
    /** Opens another cell. */
    moveCell(direction: CellDirection): void {
      const { object, cell } = writing ?? {};
      close();
      if (!object?.sornTable || !cell) return;
      const { row, column } = moveTableSelection(cell, object.sornTable, direction);
      if (row !== cell.row || column !== cell.column) openCell(object, row, column);
    },
    changeSelectedTable,
    /** Returns false if no cells are selected, or if the table would have too many cells. */
    pasteCells(block: TableBlock): boolean {
      const { cells } = store.getState();
      const [object] = surface.selected();
      if (!cells || !object || !isTable(object) || isLocked(object) || !fitsTable(block, cells)) return false;
      changeSelectedTable({ action: 'paste-cells', payload: block });
      return true;
    },
  };
}

/** Returns the place in the coordinates of the object. */
function placeInObject({ object, cell }: Writing): { box: Box; letters: Letters } | null {
  const table = object.sornTable;
  if (!cell || !table) {
    const text = speechBubbleParts(object)?.text;
    if (!text) return null;
    const { left, top, width, height } = text;
    return { box: { left: left - width / 2, top: top - height / 2, width, height }, letters: lettersOf(text) };
  }
  const box = tableCellBoxes(object).find(({ row, column }) => row === cell.row && column === cell.column);
  const shown = table.cells[cellIndex(table, cell.row, cell.column)] ?? EMPTY_CELL;
  const colors = { color: textColorOf(shown), background: shown.backgroundColor };
  return box ? { box, letters: { ...lettersOf(shown), ...colors } } : null;
}

/** Cells and the texts of bubbles have the same names for these. */
function lettersOf({
  fontFamily,
  fontSize,
  fontWeight,
  fontStyle,
  underline,
  textAlign,
}: Textbox | TableCell): Letters {
  return { fontFamily, fontSize, fontWeight, fontStyle, underline, textAlign };
}

function isTable(object: FabricObject): object is Group {
  return object instanceof Group && object.sornTable !== undefined;
}

/** Selects these cells, and the whole of merged ones. */
function cellsIn(table: TableModel, rect: TableRect): TableSelection {
  return { ...expandRectToMerges(rect, visibleTableCells(table)), mode: 'cell' };
}

function cellAt(table: Group, place: Point) {
  const { x, y } = place.transform(util.invertTransform(table.calcTransformMatrix()));
  return tableCellBoxes(table).find(
    ({ left, top, width, height }) => x >= left && y >= top && x <= left + width && y <= top + height,
  );
}
