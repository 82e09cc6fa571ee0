/** Edits texts inside of objects, such as table cells, in a text field over the canvas. */
import { type FabricObject, Group, IText, Point, util } from 'fabric';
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
  type TableModel,
  type TableRect,
  type TableSelection,
  visibleTableCells,
} from '../../../../shared/board/table/tableModel.ts';
import { isBubble, isLocked, replaceParts } from '../canvas/controls.ts';
import type { SlideCanvas } from '../canvas/slideCanvas.ts';
import { changedBubble, speechBubbleParts } from '../objects/bubble.ts';
import type { MarkupStyle } from '../objects/style.ts';
import { changedTable, tableCellBoxes, withTextSize } from '../objects/table.ts';
import { createText } from '../tools/drawingTools.ts';
import { leaveTextField } from './leaveTextField.ts';
import { updateReview } from './selectionRecord.ts';

export interface OpenText {
  /** Differs for each opened text, also for two cells that appear at the same place because the view has moved. */
  key: number;
  text: string;
  label: 'table.cell' | 'review.memo';
  /** In screen pixels, from the top left corner of the canvas. */
  left: number;
  top: number;
  width: number;
  height: number;
  fontSize: number;
  align: string;
  done: (text: string) => void;
  /** Only for tables: opens another cell. */
  move?: (direction: CellDirection) => void;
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

/** The place of the text field inside of its object. */
interface OpenPlace {
  object: FabricObject;
  box: Box;
  fontSize: number;
}

/** Used if no cells are selected: new rows and columns are then added at the end, and a color applies to all cells. */
const WHOLE_TABLE = { mode: 'table' };
const CELL_COLOR = 'rgba(79,127,232,0.18)';

export function createTextEditing(surface: SlideCanvas, store: Pick<StoreApi<TextState>, 'getState' | 'setState'>) {
  const { canvas } = surface;
  let openedCount = 0;
  let opened: OpenPlace | null = null;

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

  function openCell(object: Group, row: number, column: number): void {
    const box = tableCellBoxes(object).find((cell) => cell.row === row && cell.column === column);
    const table = object.sornTable;
    if (!box || !table) return;
    const cell = table.cells[cellIndex(table, row, column)];
    const cells = cellsIn(table, { row, column, endRow: row, endColumn: column });
    store.setState({ cells });
    canvas.requestRenderAll();
    let current = object;
    open(object, box, {
      text: cell?.text ?? '',
      label: 'table.cell',
      fontSize: cell?.fontSize ?? EMPTY_CELL.fontSize,
      align: cell?.textAlign ?? 'left',
      done(text) {
        // The selection may have changed since. Without a cell, the text would overwrite the whole table.
        current = changeTable(current, { action: 'change-cells', payload: { text } }, cells) ?? current;
      },
      move(direction) {
        const target = moveTableSelection(cells, current.sornTable ?? table, direction);
        if (target.row !== row || target.column !== column) openCell(current, target.row, target.column);
      },
    });
  }

  function open(object: FabricObject, box: Box, field: Omit<OpenText, keyof Box | 'key'>): void {
    openedCount += 1;
    opened = { object, box, fontSize: field.fontSize };
    store.setState({ openText: { ...field, ...placeOnScreen(opened), key: openedCount } });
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

  function placeOnScreen({ object, box, fontSize }: OpenPlace) {
    const corner = new Point(box.left, box.top)
      .transform(object.calcTransformMatrix())
      .transform(canvas.viewportTransform);
    const scale = object.getObjectScaling().x * canvas.getZoom();
    const size = { width: box.width * scale, height: box.height * scale };
    return { left: corner.x, top: corner.y, ...size, fontSize: fontSize * scale };
  }

  function changeTable(object: Group, command: TableCommand, cells = store.getState().cells): Group | null {
    const { sornTable: before } = object;
    if (!before) return null;
    const fontSize = before.cells.find((cell) => cell !== null)?.fontSize ?? EMPTY_CELL.fontSize;
    const state = applyTableCommand(withTextSize(before, fontSize), cells ?? WHOLE_TABLE, command);
    if (!state) return null;
    const next = changedTable(object, withTextSize(state.model, fontSize));
    surface.replace(object, next);
    if (surface.selected().includes(next)) store.setState({ cells: cells && state.selection });
    // While the user drags in the color picker, each color would otherwise become an undo step.
    const isLook = command.action === 'change-cells' && command.payload.text === undefined;
    surface.commit(isLook ? `${next.id} ${Object.keys(command.payload)}` : undefined);
    return next;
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
    followView,
    changeSelectedTable(command: TableCommand): void {
      const [object] = surface.selected();
      if (object && isTable(object) && !isLocked(object)) changeTable(object, command);
    },
    /** Returns false if no cells are selected, or if the table would have too many cells. */
    pasteCells(block: TableBlock): boolean {
      const { cells } = store.getState();
      const [object] = surface.selected();
      if (!cells || !object || !isTable(object) || isLocked(object) || !fitsTable(block, cells)) return false;
      changeTable(object, { action: 'paste-cells', payload: block });
      return true;
    },
  };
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
