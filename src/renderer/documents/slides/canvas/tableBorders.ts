/** Lets users drag the borders between the columns and rows of the selected table. */
import { Control, type Group, Point, type Transform, util, type XY } from 'fabric';
import { applyTableCommand } from '../../../../shared/board/table/tableCommands.ts';
import { changedTable, tableEdges } from '../objects/table.ts';

type Table = Parameters<Control['shouldActivate']>[1];

interface Border {
  axis: 'column' | 'row';
  /** The number of columns or rows before it. */
  index: number;
  /** The distance from the center of the table. */
  edge: number;
}

/** In screen pixels. */
const REACH = 4;
/** Borders of smaller columns and rows can't be dragged, or nothing would be left to move the table. In screen pixels. */
const SMALLEST_TRACK = 16;
const ACTION = 'moveTableBorder';
const GUIDE_COLOR = '#4f7fe8';

/** A single control for all borders: large tables have hundreds of them. */
export function tableBorderControl(): Control {
  return new Control({
    actionName: ACTION,
    render() {},
    shouldActivate: (_key, table, place) =>
      table.canvas?.getActiveObject() === table && borderAt(table, fromScreen(table, place)) !== null,
    cursorStyleHandler(event, _control, table) {
      const place = table.canvas?.getViewportPoint(event);
      return place && borderAt(table, fromScreen(table, place))?.axis === 'row' ? 'row-resize' : 'col-resize';
    },
    actionHandler(_event, transform, x, y) {
      const border = borderOf(transform);
      if (border) showGuide(transform.target, border, inTable(transform.target, { x, y }));
      return border !== null;
    },
  });
}

/** Returns the table after the drag of a border, which ended at `end`. Returns null for all other drags. */
export function tableWithMovedBorder(transform: Transform | undefined, end: XY): Group | null {
  const border = transform?.action === ACTION ? borderOf(transform) : null;
  const table = transform?.target;
  if (!border || !table?.sornTable) return null;
  const { axis, index, edge } = border;
  const { x, y } = inTable(table, end);
  const delta = axis === 'column' ? (x - edge) / table.width : (y - edge) / table.height;
  const payload = { border: index, delta };
  const changed = applyTableCommand(table.sornTable, null, { action: `resize-${axis}`, payload });
  // Removes the guide.
  if (table.canvas) table.canvas.contextTopDirty = true;
  return changed && changedTable(table, changed.model);
}

/** Returns the border where the drag began. */
const borderOf = ({ target, ex, ey }: Transform) => borderAt(target, inTable(target, { x: ex, y: ey }));

function borderAt(table: Table, { x, y }: XY): Border | null {
  const { columns, rows } = tableEdges(table);
  const { x: scaleX, y: scaleY } = table.getObjectScaling();
  const zoom = table.canvas?.getZoom() ?? 1;
  const find = (axis: Border['axis'], edges: readonly number[], place: number, scale: number): Border | null => {
    const index = edges.findIndex((edge) => Math.abs(edge - place) * scale <= REACH);
    const [before, edge, after] = [edges[index - 1], edges[index], edges[index + 1]];
    if (before === undefined || edge === undefined || after === undefined) return null;
    return Math.min(edge - before, after - edge) * scale < SMALLEST_TRACK ? null : { axis, index, edge };
  };
  const isInside = Math.abs(x) <= table.width / 2 && Math.abs(y) <= table.height / 2;
  if (!isInside) return null;
  return find('column', columns, x, scaleX * zoom) ?? find('row', rows, y, scaleY * zoom);
}

const inTable = (table: Table, place: XY) =>
  new Point(place).transform(util.invertTransform(table.calcTransformMatrix()));

const fromScreen = (table: Table, place: XY) =>
  inTable(table, new Point(place).transform(util.invertTransform(table.getViewportTransform())));

/** Only a line, because drawing a large table again takes too long for each movement. */
function showGuide(table: Table, { axis }: Border, { x, y }: XY): void {
  const { canvas, width, height } = table;
  if (!canvas) return;
  const ends =
    axis === 'column'
      ? [new Point(x, -height / 2), new Point(x, height / 2)]
      : [new Point(-width / 2, y), new Point(width / 2, y)];
  const [from, to] = ends.map((end) => end.transform(table.calcTransformMatrix()).transform(canvas.viewportTransform));
  const context = canvas.contextTop;
  canvas.clearContext(context);
  if (!from || !to) return;
  context.save();
  context.strokeStyle = GUIDE_COLOR;
  context.lineWidth = 2;
  context.beginPath();
  context.moveTo(from.x, from.y);
  context.lineTo(to.x, to.y);
  context.stroke();
  context.restore();
}
