/**
 * Creates new nodes of each kind with default values. The canvas may add data of its own, which is removed before the
 * nodes are stored.
 */

import { cutText } from '../../records/texts.ts';
import { cloneBoardList } from '../content/plainValues.ts';
import type { BoardNode, PlainRecord, Point, Size } from '../model.ts';
import { createTable, naturalTableSize, normalizeTable } from '../table/tableModel.ts';
import { BOARD_NODE_KINDS } from './nodeKinds.ts';
import {
  findFreeNodePosition,
  fittedSize,
  imageDisplaySize,
  type LoadNaturalSize,
  sanitizePosition,
} from './placement.ts';

/** The id for a new node. If none is given, one is generated from `idPrefix` or the kind of node. */
export interface NodeIdentity {
  id?: string;
  idPrefix?: string;
  nodeId?: string;
}

/** Functions and state that the canvas adds to the data of its nodes. */
type CanvasData = Readonly<Record<string, unknown>>;

/**
 * Nodes don't share this object, because `sanitizePosition` returns a copy of its fallback.
 */
export const DEFAULT_NODE_POSITION: Readonly<Point> = Object.freeze({ x: 200, y: 200 });
export const IMAGE_DOC_LABEL_MAX = 200;
/**
 * The longer side of a document on the board. Smaller documents keep their size, since
 * `fittedSize` doesn't enlarge.
 */
export const IMAGE_DOC_DISPLAY_SIDE = 360;

/**
 * Shapes refer to this object directly instead of copying it, so it has to stay frozen. Code that
 * changes a text style must create a new object, as `stickerData` does.
 */
export const DEFAULT_TEXT_STYLE = Object.freeze({
  fontFamily: '',
  fontSize: 16,
  fontWeight: 400,
  fontStyle: 'normal',
  textAlign: 'center',
  color: '',
});

export const SHAPE_DEFAULTS = Object.freeze({ strokeColor: '#8d8980', strokeWidth: 2, bgColor: 'transparent' });

const OFFICE_FILE_ID = /^office_[0-9a-f]{24}$/;
/**
 * Typed as unknown so that `includes` accepts an unchecked value. The comparison is strict, so
 * "HWP" is not accepted.
 */
const OFFICE_KINDS: readonly unknown[] = ['hwp', 'hwpx', 'docx', 'xlsx', 'pptx'];
const SLIDE_DOCUMENT_ID = /^drawing_[A-Za-z0-9_-]+$/;
const BOARD_ID_MAX = 256;

/**
 * A given `id` is used as it is, without the prefix. Otherwise the prefix is put before `nodeId`
 * or a generated id: `p` and `n` give `p_n`, and without a prefix the result is just `n`.
 */
export function buildNodeId({ id, idPrefix, nodeId }: NodeIdentity, kind: string): string {
  if (id) return id;
  return [idPrefix, nodeId || `${kind}_${crypto.randomUUID()}`].filter(Boolean).join('_');
}

/**
 * Returns null instead of a node if the id or kind is invalid, so callers have to check the
 * result. An unusable title or position is replaced by a default.
 */
export function createOfficeFileNode({
  position,
  officeFileId,
  title,
  kind,
  selected = true,
  ...identity
}: NodeIdentity & {
  position?: unknown;
  officeFileId: unknown;
  title?: unknown;
  kind: unknown;
  selected?: boolean;
}): BoardNode | null {
  if (!OFFICE_FILE_ID.test(String(officeFileId)) || !OFFICE_KINDS.includes(kind)) return null;
  const shown = cleanTitle(title, 'Hangul');
  // The size is copied, because the entry in `BOARD_NODE_KINDS` is shared by all nodes of this
  // kind.
  return {
    id: buildNodeId(identity, 'office'),
    type: 'officeFileNode',
    position: sanitizePosition(position, DEFAULT_NODE_POSITION),
    style: { ...BOARD_NODE_KINDS.officeFileNode.size },
    selected,
    data: { officeFileId: String(officeFileId), title: shown, kind: String(kind), label: shown, locked: false },
  };
}

export function createSlideDocumentNode({
  position,
  documentId,
  boardId,
  title,
  selected = true,
  ...identity
}: NodeIdentity & {
  position?: unknown;
  documentId: unknown;
  boardId: unknown;
  title?: unknown;
  selected?: boolean;
}): BoardNode | null {
  // An id with spaces around it is refused rather than trimmed, so the stored id is exactly the
  // one that was passed. The `typeof` check also lets the compiler treat `boardId` as a string
  // below.
  const isBoardId = typeof boardId === 'string' && boardId !== '' && boardId.trim() === boardId;
  if (!SLIDE_DOCUMENT_ID.test(String(documentId)) || !isBoardId || boardId.length > BOARD_ID_MAX) return null;
  const shown = cleanTitle(title, 'Slides');
  return {
    id: buildNodeId(identity, 'slide'),
    type: 'slideDocumentNode',
    position: sanitizePosition(position, DEFAULT_NODE_POSITION),
    style: { ...BOARD_NODE_KINDS.slideDocumentNode.size },
    selected,
    data: { documentId: String(documentId), boardId, title: shown, label: shown, locked: false },
  };
}

export function createShapeNode({
  id,
  idPrefix,
  nodeId,
  position,
  shape,
  style,
  callbacks,
  ...data
}: NodeIdentity & {
  position?: unknown;
  shape: string;
  style?: PlainRecord;
  callbacks?: CanvasData;
} & CanvasData): BoardNode {
  // Later spreads win: `style` overrides the default size, and in the data, `callbacks` override
  // the defaults and the remaining properties override both. A property that is passed as
  // undefined also replaces its default.
  return {
    id: buildNodeId({ id, idPrefix, nodeId }, 'shape'),
    type: 'shapeNode',
    position: sanitizePosition(position, DEFAULT_NODE_POSITION),
    style: { ...BOARD_NODE_KINDS.shapeNode.size, ...style },
    data: dataOf({
      shape,
      ...SHAPE_DEFAULTS,
      strokeStyle: 'solid',
      bgOpacity: 1,
      textHtml: '',
      locked: false,
      textStyle: DEFAULT_TEXT_STYLE,
      ...callbacks,
      ...data,
    }),
  };
}

/**
 * Properties that aren't listed here end up in the data of the node.
 */
export function createTableNode({
  id,
  idPrefix,
  nodeId,
  position,
  rows = 3,
  columns = 3,
  table,
  tableSelection = { row: 0, column: 0, mode: 'cell' },
  locked = false,
  callbacks,
  selected = true,
  ...data
}: NodeIdentity & {
  position?: unknown;
  rows?: number;
  columns?: number;
  table?: unknown;
  /**
   * Belongs to a single window: it is one of the `CANVAS_ONLY_DATA_FIELDS`.
   */
  tableSelection?: unknown;
  locked?: boolean;
  callbacks?: CanvasData;
  selected?: boolean;
} & CanvasData): BoardNode {
  // `rows` and `columns` count only if no table is given. The size of the node comes from the
  // resulting model, not from the default size of its kind.
  const model = table ? normalizeTable(table) : createTable(rows, columns);
  return {
    id: buildNodeId({ id, idPrefix, nodeId }, 'table'),
    type: 'tableNode',
    position: sanitizePosition(position, DEFAULT_NODE_POSITION),
    style: naturalTableSize(model),
    selected,
    data: dataOf({ table: model, tableSelection, locked, ...callbacks, ...data }),
  };
}

/**
 * The size must be known before a place is searched, since it determines the distance between the
 * attempts. That is why the function waits for the image first.
 */
export async function createReferenceNode({
  assetId,
  dataUrl,
  position,
  existingNodes = [],
  label,
  idPrefix = 'ref_src',
  maxSide = 150,
  loadNaturalSize,
}: {
  assetId?: string;
  dataUrl?: string;
  position?: unknown;
  existingNodes?: readonly BoardNode[];
  label?: string;
  idPrefix?: string;
  maxSide?: number;
  loadNaturalSize: LoadNaturalSize;
}): Promise<BoardNode> {
  // Without `dataUrl`, nothing is loaded and the node is a square, even if there is an `assetId`.
  const { width, height }: Size = dataUrl
    ? await imageDisplaySize(dataUrl, maxSide, loadNaturalSize)
    : { width: maxSide, height: maxSide };
  const start = sanitizePosition(position, DEFAULT_NODE_POSITION);
  // The size is set twice: `width` and `height` are canvas state that is not stored, while `style`
  // keeps the size.
  return {
    id: `${idPrefix}_${crypto.randomUUID()}`,
    type: 'referenceNode',
    position: findFreeNodePosition(start, existingNodes, width, height, 50),
    width,
    height,
    style: { width, height },
    deletable: false,
    data: { ...(assetId && { assetId }), ...(label && { label }), locked: false },
  };
}

/**
 * The size in `style` is the reduced one for the board, while `data` keeps the full size of the
 * document. For 4000 × 2000, the node is 360 × 180. The caller must supply the id, since none is
 * generated here.
 */
export function createImageDocNode({
  id,
  position,
  docId,
  saveId,
  width,
  height,
  preview,
  label,
  layerResults,
  displaySide = IMAGE_DOC_DISPLAY_SIDE,
}: Size & {
  id: string;
  position?: unknown;
  docId: string;
  saveId: string;
  preview: { assetId: string; mimeType: string };
  label?: string;
  layerResults?: unknown;
  displaySide?: number;
}): BoardNode {
  // Rounding comes after the check, so an invalid position has already been replaced by the
  // default.
  const { x, y } = sanitizePosition(position, DEFAULT_NODE_POSITION);
  return {
    id,
    type: 'imageDocNode',
    position: { x: Math.round(x), y: Math.round(y) },
    style: fittedSize({ width, height }, displaySide),
    data: {
      assetId: preview.assetId,
      mimeType: preview.mimeType,
      width,
      height,
      label: cutText(label ?? '', IMAGE_DOC_LABEL_MAX),
      imageDocRef: { docId, saveId },
      layerResults: cloneBoardList(layerResults),
      locked: false,
    },
  };
}

/**
 * Runs of whitespace, including line breaks, become one space. A title that is blank or not a
 * string gives the fallback.
 */
function cleanTitle(title: unknown, fallback: string): string {
  const text = typeof title === 'string' ? title.replace(/\s+/g, ' ').trim() : '';
  return text || fallback;
}

/**
 * Changes the type only. Functions from `callbacks` are still in the object and are removed when
 * the node is normalized for storage.
 */
function dataOf(data: CanvasData): PlainRecord {
  return data as PlainRecord;
}
