/**
 * Decides what the library can contain: images, videos, 3D models and documents. The library deletes items that don't
 * match these rules, so making a rule stricter would delete users' items.
 */
import type { LibraryAssetType } from './libraryRecords.ts';

interface Kind {
  assetTypes: readonly string[];
  mimePrefix?: string;
  mimeTypes?: readonly string[];
  extensions: readonly string[];
}

/** In the order in which they are checked. */
export const LIBRARY_KINDS: Readonly<Record<LibraryAssetType, Kind>> = {
  video: { assetTypes: ['video'], mimePrefix: 'video/', extensions: ['.mp4', '.webm', '.mov'] },
  model_3d: { assetTypes: ['model_3d', '3d'], mimePrefix: 'model/', extensions: ['.glb', '.fbx', '.obj'] },
  document: {
    assetTypes: ['document'],
    mimeTypes: [
      'application/pdf',
      'application/vnd.ms-powerpoint',
      'application/vnd.openxmlformats-officedocument.presentationml.presentation',
      'application/acad',
    ],
    extensions: ['.pdf', '.ppt', '.pptx', '.dwg'],
  },
  image: {
    assetTypes: ['image'],
    mimePrefix: 'image/',
    extensions: ['.png', '.jpg', '.jpeg', '.webp', '.avif', '.gif', '.bmp', '.tif', '.tiff'],
  },
};

/** Nodes of these kinds can't be saved, whatever file they contain. */
export const UNSUPPORTED_LIBRARY_NODE_TYPES: readonly string[] = ['textNode', 'stickerNode', 'drawNode', 'shapeNode'];
export const DOCUMENT_NODE_TYPE = 'documentFileNode';

/** An item from a window, or a database row with its column names. */
type Item = Readonly<Record<string, unknown>>;

const ASSET_TYPE = ['assetType', 'asset_type', 'type'];
const MIME_TYPE = ['mimeType', 'mime', 'contentType', 'mime_type'];
const FILE_NAME = ['fileExt', 'file_ext', 'fileName', 'file_name', 'path', 'name'];
const NODE_TYPE = ['nodeType', 'node_type'];

const VIDEO_MIME_TYPES: Readonly<Record<string, string>> = { '.webm': 'video/webm', '.mov': 'video/quicktime' };

export function isSupportedLibraryItem(item: Item): boolean {
  if (UNSUPPORTED_LIBRARY_NODE_TYPES.includes(first(item, NODE_TYPE))) return false;
  return Object.hasOwn(LIBRARY_KINDS, getLibraryAssetType(item));
}

export function getLibraryAssetType(item: Item): string {
  const kinds = Object.keys(LIBRARY_KINDS) as LibraryAssetType[];
  return kinds.find((kind) => isOfKind(item, kind)) ?? first(item, ASSET_TYPE).toLowerCase();
}

/** Returns a copy in which documents and videos have their stored form. */
export function normalizeLibraryItemForSave<Saved extends Item>(item: Saved): Saved {
  const extension = normalizeExt(first(item, ['fileExt', 'fileName', 'path', 'name']));
  if (isOfKind(item, 'document')) {
    const fileExt =
      !item.fileExt && LIBRARY_KINDS.document.extensions.includes(extension) ? { fileExt: extension } : {};
    return { ...item, assetType: 'document', nodeType: DOCUMENT_NODE_TYPE, ...fileExt };
  }
  if (!isOfKind(item, 'video')) return { ...item };
  const { metadata: _metadata, videoRecipe: _recipe, ...video } = item as Record<string, unknown>;
  const mimeType = first(item, ['mimeType']) || (VIDEO_MIME_TYPES[extension] ?? 'video/mp4');
  return {
    ...video,
    assetType: 'video',
    type: 'video',
    nodeType: 'mediaNode',
    mimeType,
    category: null,
    nodeData: { mimeType, assetType: 'video', mode: 'video' },
  } as unknown as Saved;
}

function isOfKind(item: Item, kind: LibraryAssetType): boolean {
  const { assetTypes, mimePrefix, mimeTypes = [], extensions } = LIBRARY_KINDS[kind];
  const assetType = first(item, ASSET_TYPE).toLowerCase();
  const mimeType = first(item, MIME_TYPE).toLowerCase();
  return (
    assetTypes.includes(assetType) ||
    (kind === 'model_3d' && assetType.includes('model')) ||
    (kind === 'document' && first(item, NODE_TYPE).toLowerCase() === DOCUMENT_NODE_TYPE.toLowerCase()) ||
    (mimePrefix !== undefined && mimeType.startsWith(mimePrefix)) ||
    mimeTypes.includes(mimeType) ||
    extensions.includes(normalizeExt(first(item, FILE_NAME)))
  );
}

/** Returns the extension with its dot in lower case. Accepts a name, a path or a URL with a query. */
export function normalizeExt(text: string): string {
  const name = text.toLowerCase().trim();
  if (/^\.[^/\\]*$/.test(name)) return name;
  return /(\.[a-z0-9]+)(?:[?#].*)?$/.exec(name)?.[1] ?? '';
}

function first(item: Item, fields: readonly string[]): string {
  const field = fields.find((name) => item[name] !== undefined && item[name] !== null && item[name] !== '');
  return field ? String(item[field]) : '';
}
