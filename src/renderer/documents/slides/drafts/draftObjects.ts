/** Converts the elements of an AI draft to objects of a page. */
import { type FabricObject, Rect, Textbox } from 'fabric';
import { createTable, EMPTY_CELL } from '../../../../shared/board/table/tableModel.ts';
import { slideDraftFontFamily } from '../../../../shared/drawing/slideDraft/slideDraft.ts';
import type {
  SlideDraftElement,
  SlideDraftImage,
  SlideDraftRun,
  SlideDraftTable,
  SlideDraftText,
} from '../../../../shared/drawing/slideDraft/slideDraftFormat.ts';
import { visibleCharacters } from '../../../../shared/records/texts.ts';
import { createLineObject } from '../objects/lines.ts';
import { createShape } from '../objects/shapes.ts';
import { breaksBetweenCharacters, MARKUP_FONT } from '../objects/style.ts';
import { createTableObject } from '../objects/table.ts';

const PLACEHOLDER = { color: '#8A8781', strokeWidth: 2 };
const HEADER_COLOR = '#EFEDE8';

/** Images are not included, because their files have to be stored first. */
export function draftElementObjects(element: Exclude<SlideDraftElement, SlideDraftImage>): FabricObject[] {
  switch (element.kind) {
    case 'text':
      return [draftText(element)];
    case 'table':
      return [draftTable(element)];
    case 'shape': {
      // `fill` is kept out of `look`, because the style expects the word "fill" or "outline" there
      // instead of the draft's own value. The angle isn't part of the style either and is set on
      // the finished object.
      const { x: left, y: top, w: width, h: height, shape, fill, angle, ...look } = element;
      const style = { ...look, opacity: 1, fill: fill ? ('fill' as const) : ('outline' as const) };
      const object = createShape(shape, { left, top, width, height }, style);
      object.set({ angle });
      return [object];
    }
    // The remaining kinds are given by two end points instead of a box. Only a `line` has its own
    // dash, so the others are drawn solid.
    default: {
      const { x1, y1, x2, y2, color, strokeWidth } = element;
      const dash = element.kind === 'line' ? element.dash : 'solid';
      const look = { color, strokeWidth, opacity: 1, dash };
      return [createLineObject(element.kind, { x: x1, y: y1 }, { x: x2, y: y2 }, look)];
    }
  }
}

/** Returns a placeholder for an image that is missing. */
export function draftImagePlaceholder({ x, y, w, h }: SlideDraftImage, caption: string): FabricObject[] {
  // A quarter of the height, but between 8 and 32: a height of 100 gives 25, a height of 20 gives
  // 8. The caption is centered as one line of 1.2 times this size, so it starts 35 below the top
  // of a box of 100. In a box lower than that line, it starts at the top edge.
  const fontSize = Math.min(32, Math.max(8, Math.floor(h / 4)));
  const corner = { originX: 'left', originY: 'top' } as const;
  return [
    new Rect({
      ...corner,
      left: x,
      top: y,
      width: w,
      height: h,
      fill: 'transparent',
      stroke: PLACEHOLDER.color,
      strokeWidth: PLACEHOLDER.strokeWidth,
      sornTool: 'shape',
      sornShapeType: 'rect',
    }),
    new Textbox(caption, {
      ...corner,
      left: x,
      top: y + Math.max(0, (h - 1.2 * fontSize) / 2),
      width: w,
      fontSize,
      fontFamily: MARKUP_FONT,
      fill: PLACEHOLDER.color,
      textAlign: 'center',
      sornTool: 'text',
    }),
  ];
}

/**
 * Places the text by its top left corner first, then applies the runs, measures, aligns vertically
 * and finally rotates. Each step needs the result of the one before it.
 */
function draftText(element: SlideDraftText): FabricObject {
  const { x, y, w, h, text, runs, size, color, align, bold, italic, underline, valign, lineHeight, angle } = element;
  const words = new Textbox(text, {
    originX: 'left',
    originY: 'top',
    left: x,
    top: y,
    width: w,
    fontFamily: slideDraftFontFamily(element.font),
    fontSize: size,
    fill: color,
    textAlign: align,
    underline,
    sornTool: 'text',
    fontWeight: bold ? 700 : 400,
    fontStyle: italic ? 'italic' : 'normal',
    ...(lineHeight !== null && { lineHeight }),
    splitByGrapheme: breaksBetweenCharacters(text, w, size),
  });
  // Runs have no positions of their own, so they must follow each other from the start of the text
  // without gaps. Lengths count characters as users see them, like Fabric does: "Hi " and an emoji
  // cover 0 to 3 and 3 to 4, although the emoji takes two units of the string.
  let position = 0;
  for (const run of runs ?? []) {
    const end = position + visibleCharacters(run.text).length;
    words.setSelectionStyles(runStyle(run), position, end);
    position = end;
  }
  // Bold or larger runs can change the line breaks, so the height is only right after this.
  words.initDimensions();
  // With a box of 200 and a text of 80, "middle" moves the text down by 60 and "bottom" by 120. A
  // text taller than its box gets a negative offset and sticks out above it.
  if (h !== null && valign !== 'top') words.set({ top: y + (h - words.height) / (valign === 'middle' ? 2 : 1) });
  // The center is read while the origin is still the top left corner. So the text keeps its place
  // when the origin changes, and the angle turns it around its middle.
  const middle = words.getCenterPoint();
  words.set({ originX: 'center', originY: 'center', left: middle.x, top: middle.y, angle });
  return words;
}

/**
 * Contains only what the run itself sets, so that everything else comes from the whole text.
 * `bold: false` still gives the weight 400, which lets a run be normal within a bold text.
 */
function runStyle({ bold, italic, underline, color, size }: SlideDraftRun) {
  return {
    ...(bold !== undefined && { fontWeight: bold ? 700 : 400 }),
    ...(italic !== undefined && { fontStyle: italic ? ('italic' as const) : ('normal' as const) }),
    ...(underline !== undefined && { underline }),
    ...(color && { fill: color }),
    ...(size && { fontSize: size }),
  };
}

function draftTable({ x, y, w, h, rows, columnWidths, header, font, fontSize, color }: SlideDraftTable): FabricObject {
  // The first row decides the number of columns. The cells below form one flat list, row by row,
  // so the other rows need the same length.
  const table = createTable(rows.length, rows[0]?.length ?? 1);
  const cells = rows.flatMap((row, index) =>
    row.map((text) => ({
      ...EMPTY_CELL,
      text,
      fontSize,
      textColor: color,
      fontFamily: slideDraftFontFamily(font),
      ...(header && index === 0 && { fontWeight: 700, backgroundColor: HEADER_COLOR }),
    })),
  );
  // The filled cells replace the empty ones. The widths from `createTable` stay unless the draft
  // has its own.
  const model = { ...table, cells, ...(columnWidths && { columnWidths }) };
  const object = createTableObject(model, { width: w, height: h });
  object.set({ originX: 'left', originY: 'top', left: x, top: y });
  return object;
}
