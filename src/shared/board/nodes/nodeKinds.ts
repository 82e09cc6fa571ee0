/** Every kind of node that a board can hold, with what all sides must agree on. */
import type { Size } from '../model.ts';

export interface BoardNodeKind {
  /** Of a new node for which nothing better is known, in board units. */
  size: Size;
  minSize: Size;
  /** Shows a stored picture, video or model and keeps its proportions. */
  media?: true;
  /** The field of `data` that names the document behind a card. */
  documentIdField?: string;
}

const SMALLEST: Size = { width: 40, height: 40 };
const SMALLEST_CARD: Size = { width: 160, height: 64 };

const KINDS = {
  /** Results: pictures, videos and models, and the waiting ones of running jobs. */
  mediaNode: { size: { width: 320, height: 320 }, minSize: SMALLEST, media: true },
  /** Pictures brought to the board by hand, from a phone or from another program. */
  referenceNode: { size: { width: 320, height: 320 }, minSize: SMALLEST, media: true },
  /** A picture that a generation started from. */
  sourceNode: { size: { width: 320, height: 320 }, minSize: SMALLEST, media: true },
  /** A captured view that a generation starts from. */
  renderNode: { size: { width: 320, height: 320 }, minSize: SMALLEST, media: true },
  /** A layered document of the image editor; `imageDocRef` names it. */
  imageDocNode: { size: { width: 360, height: 360 }, minSize: SMALLEST, media: true },
  textNode: { size: { width: 240, height: 48 }, minSize: { width: 40, height: 24 } },
  /** Notes, callouts and symbols; `stickerShape` tells them apart. */
  stickerNode: { size: { width: 160, height: 160 }, minSize: SMALLEST },
  shapeNode: { size: { width: 160, height: 120 }, minSize: { width: 8, height: 8 } },
  /** A drawing made by hand. */
  drawNode: { size: { width: 320, height: 240 }, minSize: { width: 8, height: 8 } },
  tableNode: { size: { width: 360, height: 120 }, minSize: { width: 80, height: 32 } },
  /** An area of the board; nodes inside name it as their parent. */
  frameNode: { size: { width: 960, height: 540 }, minSize: { width: 120, height: 80 } },
  /** A web address with its preview. */
  linkNode: { size: { width: 320, height: 120 }, minSize: SMALLEST_CARD },
  /** An uploaded PDF, presentation or drawing. */
  documentFileNode: { size: { width: 240, height: 320 }, minSize: SMALLEST_CARD },
  /** An item of the board's file library. */
  fileLinkNode: { size: { width: 280, height: 88 }, minSize: SMALLEST_CARD, documentIdField: 'libraryItemId' },
  officeFileNode: { size: { width: 240, height: 320 }, minSize: SMALLEST_CARD, documentIdField: 'officeFileId' },
  slideDocumentNode: { size: { width: 320, height: 180 }, minSize: SMALLEST_CARD, documentIdField: 'documentId' },
  noteNode: { size: { width: 240, height: 320 }, minSize: SMALLEST_CARD, documentIdField: 'pageId' },
  sheetNode: { size: { width: 320, height: 220 }, minSize: SMALLEST_CARD, documentIdField: 'sheetId' },
} satisfies Record<string, BoardNodeKind>;

export type BoardNodeType = keyof typeof KINDS;

export const BOARD_NODE_KINDS: Readonly<Record<BoardNodeType, BoardNodeKind>> = KINDS;

/** Of a node whose kind is not known, and of a new one before its size is. */
export const DEFAULT_NODE_SIZE: Readonly<Size> = Object.freeze({ width: 170, height: 170 });

/**
 * Fields whose values are plain records of their own. They are compared, written and undone key by key, so that two
 * people who change different keys of one node keep both changes.
 */
export const NESTED_FIELDS: ReadonlySet<string> = new Set(['position', 'style', 'data']);

/** State of one window's canvas, never stored. The size of a node lies in its `style`, not in what was measured. */
export const CANVAS_ONLY_NODE_FIELDS: ReadonlySet<string> = new Set([
  'dragging',
  'height',
  'internals',
  'measured',
  'positionAbsolute',
  'resizing',
  'selected',
  'width',
]);

export const CANVAS_ONLY_DATA_FIELDS: ReadonlySet<string> = new Set([
  '_triggerEdit',
  'autoEdit',
  'cropRequested',
  'isFocused',
  'isMultiSelected',
  'selectionPulseAt',
  'selectionPulseId',
  'selectionPulseUntil',
  'tableSelection',
]);

export const CANVAS_ONLY_EDGE_FIELDS: ReadonlySet<string> = new Set(['selected']);

export function isBoardNodeType(type: unknown): type is BoardNodeType {
  return typeof type === 'string' && Object.hasOwn(KINDS, type);
}

/** The kind of a node, or nothing for one that a newer release made: it is kept and shown as an unknown card. */
export function nodeKindOf(type: unknown): BoardNodeKind | null {
  return isBoardNodeType(type) ? BOARD_NODE_KINDS[type] : null;
}

/** 3D models arrive under several spellings. */
export const MODEL_3D_ASSET_TYPES: ReadonlySet<string> = new Set(['model_3d', 'model3d', '3d']);
