/** Tools that draw an object between two points, or at a single one. */
import { type FabricObject, Point, Textbox, type XY } from 'fabric';
import type { Size } from '../../../../shared/board/model.ts';
import { createTable, EMPTY_CELL, newTableSize, type TableModel } from '../../../../shared/board/table/tableModel.ts';
import { createBubble } from '../objects/bubble.ts';
import { createStampImage } from '../objects/figureStamps.ts';
import { constrainedBox, constrainedLine, distance, keepOnPage } from '../objects/geometry.ts';
import { createLineObject, type LineKind } from '../objects/lines.ts';
import {
  createPin,
  createReviewCloud,
  createReviewStamp,
  newReviewMark,
  nextReviewNumber,
} from '../objects/reviewMarks.ts';
import {
  boxBetween,
  createRegion,
  createShape,
  type ellipsePoints,
  type rectanglePoints,
  type Shape,
} from '../objects/shapes.ts';
import { BOLD, type MarkupStyle, markScaleOf } from '../objects/style.ts';
import { createTableObject, withTextSize } from '../objects/table.ts';
import type { ToolContext, ToolEvent, ToolRun } from './toolContext.ts';

/** In screen pixels. A shorter drag counts as a click. */
const SMALLEST_DRAG = 5;
const TABLE_TEXT = 22;
export const TEXT_WIDTH = 420;
const DEFAULT_BOX = { width: 240, height: 160 };

interface Drag {
  start: XY;
  end: XY;
  isClick: boolean;
}

/** Shows the object while the user drags. When the pointer is released, the object is added and selected. */
export function dragTool(
  context: ToolContext,
  create: (drag: Drag) => FabricObject | null,
  {
    constrain = constrainedBox,
    keepsTool = false,
    placed,
    commitsWhenPlaced = true,
  }: {
    constrain?: typeof constrainedBox;
    keepsTool?: boolean;
    placed?: (object: FabricObject) => void;
    commitsWhenPlaced?: boolean;
  } = {},
): ToolRun {
  const { surface, preview, chooseTool } = context;
  let start: XY | null = null;
  const dragTo = ({ point, shift }: ToolEvent): Drag | null => {
    if (!start) return null;
    const end = constrain(start, point, shift);
    return { start, end, isClick: distance(start, end) * surface.canvas.getZoom() < SMALLEST_DRAG };
  };
  return {
    down({ point }) {
      start = point;
    },
    move(event) {
      const drag = dragTo(event);
      if (drag && !drag.isClick) preview(create(drag));
    },
    up(event) {
      const drag = dragTo(event);
      start = null;
      preview(null);
      const object = drag && create(drag);
      if (!object) return;
      // After a click, the object has a default size, which can be too large for this place.
      const page = surface.page();
      if (drag.isClick && page) keepOnPage(object, page);
      if (object.sornTool === 'region') surface.addArea(object);
      else surface.add(object);
      if (!keepsTool) {
        chooseTool('select');
        surface.select([object]);
      }
      if (commitsWhenPlaced) surface.commit();
      placed?.(object);
    },
    cancel() {
      const wasDrawing = start !== null;
      start = null;
      preview(null);
      return wasDrawing;
    },
  };
}

export function shapeTool(context: ToolContext, shape: Shape): ToolRun {
  return dragTool(context, ({ start, end, isClick }) => {
    const scale = context.surface.markScale();
    const size = { width: DEFAULT_BOX.width * scale, height: DEFAULT_BOX.height * scale };
    return createShape(
      shape,
      isClick ? { left: start.x, top: start.y, ...size } : boxBetween(start, end),
      context.style(),
    );
  });
}

export function lineTool(context: ToolContext, kind: LineKind): ToolRun {
  return dragTool(
    context,
    ({ start, end, isClick }) => (isClick ? null : createLineObject(kind, start, end, context.style())),
    { constrain: constrainedLine },
  );
}

export function createText(
  text: string,
  place: { left: number; top: number; width: number },
  { textColor, fontFamily, fontSize, opacity, bold, italic, underline, align }: MarkupStyle,
): Textbox {
  return new Textbox(text, {
    ...place,
    originX: 'left',
    originY: 'top',
    fontFamily,
    fontSize,
    fontWeight: bold ? BOLD : 400,
    fontStyle: italic ? 'italic' : 'normal',
    underline,
    textAlign: align as 'left',
    opacity,
    fill: textColor,
    sornTool: 'text',
  });
}

/** A click starts a text box of the usual width, a drag one with that width. */
export function textTool(context: ToolContext): ToolRun {
  return dragTool(
    context,
    ({ start, end, isClick }) => {
      const width = isClick ? TEXT_WIDTH * context.surface.markScale() : Math.abs(end.x - start.x);
      return createText('', { left: Math.min(start.x, end.x), top: Math.min(start.y, end.y), width }, context.style());
    },
    // The text box and its text are one undo step. Otherwise, an undo could leave an empty, invisible text on the page.
    { placed: context.edit, commitsWhenPlaced: false },
  );
}

/** Creates a table from pasted cells, with texts of the usual size. A large table is made smaller to fit on the page. */
export function createPastedTable(table: TableModel, page: Size) {
  const fontSize = Math.round(TABLE_TEXT * markScaleOf(page));
  const cells = table.cells.map((cell) => ({ ...(cell ?? EMPTY_CELL), fontSize }));
  const width = (newTableSize(table).width * fontSize) / EMPTY_CELL.fontSize;
  const object = createTableObject({ ...table, cells }, { width });
  object.scale(Math.min(1, page.width / object.width, page.height / object.height));
  return object;
}

export function tableTool(context: ToolContext): ToolRun {
  return dragTool(context, ({ start, end, isClick }) => {
    const box = boxBetween(start, end);
    const table = createTableObject(
      withTextSize(createTable(3, 3), TABLE_TEXT * context.surface.markScale()),
      isClick ? {} : { width: box.width, height: box.height },
    );
    table.set({ originX: 'left', originY: 'top', left: box.left, top: box.top });
    return table;
  });
}

/** The drag starts at the place that the bubble points to, and ends where the text should be. */
export function bubbleTool(context: ToolContext, isReview: boolean): ToolRun {
  const { surface } = context;
  return dragTool(
    context,
    ({ start, end, isClick }) => {
      const scale = surface.markScale();
      // Near the top edge of the page, the box would cover the place that it points to.
      const isBelow = start.y < 180 * scale;
      const center = isClick ? { x: start.x + 130 * scale, y: start.y + (isBelow ? 90 : -90) * scale } : end;
      return createBubble({
        text: '',
        center,
        anchor: start,
        scale,
        color: context.style().color,
        page: surface.page(),
        review: isReview ? newReviewMark(nextNumber(context), context.author()) : undefined,
      });
    },
    { constrain: (_start, end) => end, placed: context.edit },
  );
}

export function cloudTool(context: ToolContext): ToolRun {
  return dragTool(context, ({ start, end, isClick }) =>
    isClick
      ? null
      : createReviewCloud(start, end, { color: context.style().color, scale: context.surface.markScale() }),
  );
}

/** The tool stays selected, because reviewers often place many pins in a row. */
export function pinTool(context: ToolContext): ToolRun {
  const { surface, style, author } = context;
  return {
    up({ point }) {
      const review = newReviewMark(nextNumber(context), author());
      const pin = createPin(point, review, style().color, surface.markScale());
      surface.add(pin);
      surface.commit();
    },
  };
}

export function stampTool(context: ToolContext): ToolRun {
  const { surface, author, stampKind, stampLabel, chooseTool } = context;
  return {
    up({ point }) {
      const kind = stampKind();
      const day = new Date().toLocaleDateString('sv');
      const detail = [author(), day].filter(Boolean).join(' · ');
      const stamp = createReviewStamp(point, { kind, label: stampLabel(kind), detail, scale: surface.markScale() });
      const page = surface.page();
      if (page) keepOnPage(stamp, page);
      surface.add(stamp);
      chooseTool('select');
      surface.select([stamp]);
      surface.commit();
    },
  };
}

export function figureTool(context: ToolContext): ToolRun {
  const { surface, figure, chooseTool } = context;
  return {
    up({ point }) {
      const page = surface.page();
      const look = { others: surface.ownObjects(), markScale: surface.markScale() };
      void createStampImage(figure(), point, look).then((stamp) => {
        // The user may have opened another page while the picture was loading.
        if (surface.page() !== page) return;
        surface.add(stamp);
        chooseTool('select');
        surface.select([stamp]);
        surface.commit();
      });
    },
  };
}

/** Tints a part of the page. With Alt, removes the tinted area under the pointer. */
export function areaTool(context: ToolContext, points: typeof rectanglePoints | typeof ellipsePoints): ToolRun {
  const run = dragTool(
    context,
    ({ start, end, isClick }) => {
      const { color, opacity } = context.style();
      return isClick ? null : createRegion([points(start, end)], color, opacity);
    },
    { keepsTool: true },
  );
  return { ...run, down: (event) => (event.alt ? removeRegionAt(context, event.point) : run.down?.(event)) };
}

export function removeRegionAt({ surface }: ToolContext, point: XY): void {
  const region = surface
    .ownObjects()
    .findLast((object) => object.sornTool === 'region' && !object.sornLocked && object.containsPoint(new Point(point)));
  if (!region) return;
  surface.canvas.remove(region);
  surface.commit();
}

function nextNumber({ surface, numberBase }: ToolContext): number {
  return nextReviewNumber(surface.ownObjects(), numberBase());
}
