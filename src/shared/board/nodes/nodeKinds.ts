/** All kinds of nodes on a board, with the properties that the page and the main process share. */
import type { Size } from '../model.ts';

export interface BoardNodeKind {
  /** The default size of a new node, in board units. */
  size: Size;
  minSize: Size;
  /** True for nodes that show a stored image, video or model and keep its aspect ratio. */
  media?: true;
  /** The field in `data` that contains the id of the card's document. */
  documentIdField?: string;
}

const SMALLEST: Size = { width: 40, height: 40 };
const SMALLEST_CARD: Size = { width: 160, height: 64 };

const KINDS = {
  /** AI results: images, videos and models, and placeholders for running jobs. */
  mediaNode: { size: { width: 320, height: 320 }, minSize: SMALLEST, media: true },
  /** Images that the user added, also from a phone or another program. */
  referenceNode: { size: { width: 320, height: 320 }, minSize: SMALLEST, media: true },
  /** The source image of an AI result. */
  sourceNode: { size: { width: 320, height: 320 }, minSize: SMALLEST, media: true },
  /** A captured view that is used as the source of an AI result. */
  renderNode: { size: { width: 320, height: 320 }, minSize: SMALLEST, media: true },
  /** A layered document of the image editor. `imageDocRef` contains its id. */
  imageDocNode: { size: { width: 360, height: 360 }, minSize: SMALLEST, media: true },
  textNode: { size: { width: 240, height: 48 }, minSize: { width: 40, height: 24 } },
  /** Notes, callouts and symbols. `stickerShape` determines the shape. */
  stickerNode: { size: { width: 160, height: 160 }, minSize: SMALLEST },
  shapeNode: { size: { width: 160, height: 120 }, minSize: { width: 8, height: 8 } },
  /** A freehand drawing. */
  drawNode: { size: { width: 320, height: 240 }, minSize: { width: 8, height: 8 } },
  tableNode: { size: { width: 360, height: 120 }, minSize: { width: 80, height: 32 } },
  /** An area of the board. Nodes inside it have it as their parent. */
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

/** Used for unknown kinds of nodes, and for new nodes until their size is known. */
export const DEFAULT_NODE_SIZE: Readonly<Size> = Object.freeze({ width: 170, height: 170 });

/**
 * Fields that contain plain records. They are compared, written and undone key by key, so that two people can change
 * different keys of one node without losing changes.
 */
export const NESTED_FIELDS: ReadonlySet<string> = new Set(['position', 'style', 'data']);

/**
 * The state of a single window's canvas, which is never stored. The size of a node is stored in `style`, not in its
 * measurements.
 */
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

/** Returns null if the node was created by a newer version. Such a node is kept and shown as an unknown card. */
export function nodeKindOf(type: unknown): BoardNodeKind | null {
  return isBoardNodeType(type) ? BOARD_NODE_KINDS[type] : null;
}

/** All values that have been used for 3D models. */
export const MODEL_3D_ASSET_TYPES: ReadonlySet<string> = new Set(['model_3d', 'model3d', '3d']);
