/**
 * Reads the six kinds of elements in a draft. Fields are read in the order in which their problems should be reported.
 */
import { isRecord } from '../../records/looseValues.ts';
import {
  SLIDE_DRAFT_DASHES,
  SLIDE_DRAFT_SHAPES,
  type SlideDraftDash,
  type SlideDraftElement,
  type SlideDraftImage,
  type SlideDraftShape,
  type SlideDraftTable,
  type SlideDraftText,
} from './slideDraftFormat.ts';
import { type DraftFields, quoted } from './slideDraftReader.ts';
import { readTextContent } from './slideDraftRuns.ts';
import { readColumnWidths, readTableRows } from './slideDraftTableRows.ts';

export interface DraftContext {
  pageSize: { width: number; height: number };
  /** Null if the images of the board are unknown. */
  knownAssetIds: ReadonlySet<string> | null;
}

/**
 * `keys` must name each field that `read` uses, apart from `type`. Otherwise a field that is read
 * correctly would also be reported as unknown.
 */
interface ElementKind {
  keys: readonly string[];
  read(fields: DraftFields, surroundings: DraftContext): SlideDraftElement;
}

const INK = '#2F2A24';
/**
 * Both ends are allowed, and values aren't reduced to one turn: 360 stays 360.
 */
const ANGLES = [-360, 360] as const;
/**
 * Taken from the table of patterns, so a pattern added there is accepted here as well.
 */
const DASHES = Object.keys(SLIDE_DRAFT_DASHES) as SlideDraftDash[];
const BOX_KEYS = ['x', 'y', 'w', 'h'];
const STROKE_KEYS = ['x1', 'y1', 'x2', 'y2', 'color', 'strokeWidth'];

/**
 * The Record type makes the compiler demand an entry for each kind of element. The order of the
 * entries is the order in which the message about an unknown type lists them.
 */
const KINDS: Readonly<Record<SlideDraftElement['kind'], ElementKind>> = {
  text: {
    keys: [...BOX_KEYS, ...'text runs valign font size color align bold italic underline lineHeight angle'.split(' ')],
    read: readText,
  },
  table: { keys: [...BOX_KEYS, 'rows', 'columnWidths', 'header', 'font', 'fontSize', 'color'], read: readTable },
  image: { keys: [...BOX_KEYS, 'assetId', 'fit', 'angle'], read: readImage },
  shape: { keys: [...BOX_KEYS, ...'fillColor fill strokeWidth shape color dash angle'.split(' ')], read: readShape },
  line: {
    keys: [...STROKE_KEYS, 'dash'],
    // Properties of an object literal are evaluated from top to bottom, so a wrong dash is
    // reported before problems with the coordinates.
    read: (fields, { pageSize }) => ({
      kind: 'line',
      dash: fields.choice('dash', DASHES, 'solid'),
      ...readStroke(fields, pageSize),
    }),
  },
  arrow: { keys: STROKE_KEYS, read: (fields, { pageSize }) => ({ kind: 'arrow', ...readStroke(fields, pageSize) }) },
};
const KIND_NAMES = Object.keys(KINDS) as SlideDraftElement['kind'][];

/** Returns null if the value isn't an element. */
export function readElement(
  page: DraftFields,
  value: unknown,
  index: number,
  surroundings: DraftContext,
): SlideDraftElement | null {
  const key = `elements[${index}]`;
  const element = index + 1;
  if (!isRecord(value)) {
    // No kind is passed on, so the message uses the general label for an element.
    page.problem(key, '항목은 객체여야 합니다', { element });
    return null;
  }
  // The type is stored before it is checked, so that problems of this element, including an
  // unknown type, are reported at its position.
  const fields = page.inner(key, value, { element, kind: value.type ?? null });
  // Searching the list instead of indexing KINDS with the input means that inherited names such as
  // "toString" don't count as kinds. A missing type ends up here as unknown too.
  const kind = KIND_NAMES.find((known) => known === value.type);
  // Without a kind it isn't known which keys are allowed, so the remaining fields aren't checked.
  if (!kind) {
    fields.problem('type', `모르는 종류 ${quoted(value.type)} — ${KIND_NAMES.join(', ')} 중 하나`);
    return null;
  }
  fields.refuseOtherKeys(['type', ...KINDS[kind].keys]);
  return KINDS[kind].read(fields, surroundings);
}

function readText(fields: DraftFields, { pageSize }: DraftContext): SlideDraftText {
  const box = readBox(fields, pageSize, { isHeightOptional: true });
  const { text, runs } = readTextContent(fields);
  const valign = fields.choice('valign', ['top', 'middle', 'bottom'], 'top');
  // Text can be aligned vertically only within a given height. An invalid `h` has been replaced by
  // 1 in readBox, so it doesn't cause this second problem.
  if (valign !== 'top' && box.h === null) fields.problem('valign', 'valign을 쓰려면 글상자 높이(h)가 있어야 합니다');
  // The fields are read while this object is built, so moving a property changes the order of the
  // messages. `lineHeight` stays null if it is missing, which keeps it apart from an explicit 1.
  return {
    kind: 'text',
    ...box,
    text,
    runs,
    font: fields.font('font'),
    size: fields.number('size', [8, 240], 32),
    color: fields.color('color', INK),
    align: fields.choice('align', ['left', 'center', 'right'], 'left'),
    bold: fields.flag('bold', false),
    italic: fields.flag('italic', false),
    underline: fields.flag('underline', false),
    valign,
    lineHeight: fields.has('lineHeight') ? fields.number('lineHeight', [0.8, 3], 1) : null,
    angle: fields.number('angle', ANGLES, 0),
  };
}

function readTable(fields: DraftFields, { pageSize }: DraftContext): SlideDraftTable {
  const box = readFullBox(fields, pageSize);
  // Rows come before the column widths, whose number is checked against the columns found here.
  const { rows, columnCount } = readTableRows(fields);
  return {
    kind: 'table',
    ...box,
    rows,
    columnWidths: readColumnWidths(fields, columnCount),
    header: fields.flag('header', true),
    font: fields.font('font'),
    fontSize: fields.number('fontSize', [8, 96], 20),
    color: fields.color('color', '#222222'),
  };
}

function readImage(fields: DraftFields, { pageSize, knownAssetIds }: DraftContext): SlideDraftImage {
  const box = readFullBox(fields, pageSize);
  const { assetId } = fields.record;
  // Spaces around the id and upper case are tolerated. The cleaned form is what is checked, looked
  // up and stored.
  const id = typeof assetId === 'string' ? assetId.trim().toLowerCase() : '';
  const isId = /^[0-9a-f]{64}$/.test(id);
  // Only a well-formed id is looked up on the board, so an id causes at most one problem. If the
  // images are unknown, the form alone decides.
  if (!isId) fields.problem('assetId', '그림 번호(assetId)는 64자리 영문·숫자여야 합니다');
  else if (knownAssetIds && !knownAssetIds.has(id)) {
    fields.problem('assetId', `보드에 없는 그림입니다(${id.slice(0, 8)}…)`);
  }
  return {
    kind: 'image',
    ...box,
    assetId: isId ? id : '',
    fit: fields.choice('fit', ['contain', 'fill'], 'contain'),
    angle: fields.number('angle', ANGLES, 0),
  };
}

function readShape(fields: DraftFields, { pageSize }: DraftContext): SlideDraftShape {
  const box = readFullBox(fields, pageSize);
  const fillColor = fields.color('fillColor', null);
  // The default depends on the color: a shape with just a `fillColor` is filled, and one with
  // neither field is not.
  const fill = fields.flag('fill', fillColor !== null);
  // Since a color makes true the default, this is reached only if the draft says `fill: false`
  // itself.
  if (fillColor && !fill) fields.problem('fill', 'fillColor를 주면 fill을 false로 둘 수 없습니다');
  const strokeWidth = fields.number('strokeWidth', [0, 40], 4);
  // Such a shape would be invisible. The test of `fillColor` avoids a second problem for the
  // contradiction reported above.
  if (strokeWidth === 0 && !fill && !fillColor) {
    fields.problem('strokeWidth', '테두리가 없으면(strokeWidth 0) 안쪽을 칠해야 합니다(fill 또는 fillColor)');
  }
  return {
    kind: 'shape',
    ...box,
    shape: fields.choice('shape', SLIDE_DRAFT_SHAPES, 'rect'),
    color: fields.color('color', INK),
    fill,
    fillColor,
    strokeWidth,
    dash: fields.choice('dash', DASHES, 'solid'),
    angle: fields.number('angle', ANGLES, 0),
  };
}

/**
 * Both ends must lie on the page, whose edges are included. The width starts at 1, since a stroke
 * of 0 would leave nothing to see; shapes may have 0 because they can be filled.
 */
function readStroke(fields: DraftFields, { width, height }: DraftContext['pageSize']) {
  return {
    x1: fields.requiredNumber('x1', [0, width], 0),
    y1: fields.requiredNumber('y1', [0, height], 0),
    x2: fields.requiredNumber('x2', [0, width], 0),
    y2: fields.requiredNumber('y2', [0, height], 0),
    color: fields.color('color', INK),
    strokeWidth: fields.number('strokeWidth', [1, 40], 4),
  };
}

function readFullBox(fields: DraftFields, pageSize: DraftContext['pageSize']) {
  const { h, ...box } = readBox(fields, pageSize);
  // readBox returns a null height only if the height is optional, which it isn't here. The
  // fallback satisfies the type.
  return { ...box, h: h ?? 1 };
}

function readBox(fields: DraftFields, { width, height }: DraftContext['pageSize'], { isHeightOptional = false } = {}) {
  const x = fields.requiredNumber('x', [0, width], 0);
  const y = fields.requiredNumber('y', [0, height], 0);
  const w = fields.requiredNumber('w', [1, width], 1);
  // Null is possible only for text without `h`. A missing height of another element is reported
  // and read as 1.
  const h = isHeightOptional && !fields.has('h') ? null : fields.requiredNumber('h', [1, height], 1);
  // Each value can be within its range while the sum isn't: on a page 1000 wide, x=600 and w=500
  // are both valid but end at 1100. Ending exactly at the edge is allowed.
  if (x + w > width) fields.problem('w', `오른쪽 끝(x+w=${x + w})이 쪽 너비 ${width}를 넘습니다`);
  if (h !== null && y + h > height) fields.problem('h', `아래쪽 끝(y+h=${y + h})이 쪽 높이 ${height}를 넘습니다`);
  return { x, y, w, h };
}
