/** The copy of an open document on this computer. It has what the server doesn't have yet, and survives a crash. */
import type { Calls } from '../../../../shared/channels/index.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import {
  type ImageEditorDraft,
  type ImageEditorDraftSummary,
  MAX_JSON_BYTES,
} from '../../../../shared/imageEditor/draft.ts';
import { type ImageDocument, mapLayers } from '../../../../shared/imageEditor/imageDocument.ts';
import { currentExpectedUserId, invokeMain } from '../../../bridge/index.ts';
import type { SurfaceField } from '../surfaces.ts';
import { type DocumentTiles, type SurfaceTiles, surfacesBeyond } from './surfaceTiles.ts';

export interface WorkingCopyPlace {
  boardId: string | null;
  nodeId: string | null;
  fileName: string;
}

/** The save of the server that the copy is based on; null for a document that was never saved. */
export interface WorkingCopyBase {
  saveId: string | null;
  /** Saves that may have reached the server although their answer was lost. */
  attempts: readonly string[];
}

/** A copy may name 260 files. */
export const MAX_LOOSE_TILES = 200;
/** Drawing it takes a moment in large documents. */
const PREVIEW_EVERY_MS = 60_000;

/** The layers of a large document together would not fit in the memory of the window. */
const MAX_MESSAGE_BYTES = 48_000_000;

/** Answers of these channels are records with a code. */
async function unwrap<Answer extends { ok: boolean }>(call: Promise<Answer>): Promise<Extract<Answer, { ok: true }>> {
  const answer = await call;
  if (!answer.ok) throw codedError('error' in answer ? String(answer.error) : 'image_editor_draft_failed');
  return answer as Extract<Answer, { ok: true }>;
}

function account() {
  const expectedAccountUserId = currentExpectedUserId();
  if (!expectedAccountUserId) throw codedError('image_editor_draft_signed_out');
  return { expectedAccountUserId };
}

function writeCopy(copy: Calls['image-editor-draft:write']['argument']) {
  return invokeMain('image-editor-draft:write', copy);
}

export async function listWorkingCopies(boardId?: string): Promise<readonly ImageEditorDraftSummary[]> {
  const request = { ...account(), ...(boardId && { boardId }) };
  return (await unwrap(invokeMain('image-editor-draft:list', request))).drafts;
}

/** Null if there is none. */
export async function readWorkingCopy(docId: string): Promise<ImageEditorDraft | null> {
  const answer = await invokeMain('image-editor-draft:read', { ...account(), docId });
  if (answer.ok) return answer.draft;
  if (answer.error === 'image_editor_draft_missing') return null;
  throw codedError(answer.error);
}

export async function readWorkingFile(docId: string, name: string): Promise<Blob> {
  const { bytes } = await unwrap(invokeMain('image-editor-draft:read-file', { ...account(), docId, name }));
  return new Blob([Uint8Array.from(bytes)], { type: 'image/png' });
}

export async function discardWorkingCopy(docId: string, upToSeq?: number): Promise<void> {
  await unwrap(invokeMain('image-editor-draft:discard', { ...account(), docId, ...(upToSeq && { upToSeq }) }));
}

/** Where a copy has its pixels: whole layers, and single tiles that are not on the server. */
export function filesOfWorkingCopy({ docId, surfaces, originals }: ImageEditorDraft) {
  return {
    whole(layerId: string, field: SurfaceField): Promise<Blob> | null {
      const name = surfaces[`${layerId}:${field === 'canvas' ? 'canvas' : 'mask'}`];
      return name ? readWorkingFile(docId, name) : null;
    },
    tile(assetId: string): Promise<Blob> | null {
      const name = originals[assetId];
      return name ? readWorkingFile(docId, name) : null;
    },
  };
}

/** `lastSeq` is that of the copy that the document was opened from. */
export function createWorkingCopyWriter(docId: string, tiles: SurfaceTiles, place: WorkingCopyPlace, lastSeq = 0) {
  // Later than all copies of earlier starts, also of discarded ones.
  let draftSeq = Math.max(lastSeq, Date.now());
  /** Names of files that the last copy has. */
  let stored = new Set<string>();
  /** New pixels need a new name: a crash could otherwise mix two copies. */
  const wholeFiles = new Map<string, { version: number; name: string }>();
  let preview: { name: string; at: number } | null = null;

  async function write(collected: DocumentTiles, base: WorkingCopyBase, drawPreview: () => Promise<Blob>) {
    draftSeq += 1;
    /** What is not stored yet is encoded when it is sent. */
    const files = new Map<string, () => Promise<Uint8Array | null>>();
    const add = (name: string, read: () => Promise<Uint8Array | null>) => {
      files.set(name, read);
      return name;
    };

    const { loose, whole } = divideSurfaces(collected, tiles.unsaved);
    const originals: Record<string, string> = {};
    for (const assetId of loose)
      originals[assetId] = add(`${assetId}.bin`, async () => tiles.unsaved.get(assetId) ?? null);
    const drawn: Record<string, string> = {};
    for (const key of whole) {
      const version = tiles.versionOf(key);
      const known = wholeFiles.get(key);
      const name = known?.version === version ? known.name : `${key.replace(':', '-')}-${draftSeq}.png`;
      wholeFiles.set(key, { version, name });
      drawn[key.replace(':pixels', ':canvas')] = add(name, () => tiles.png(key));
    }
    if (!preview || !stored.has(preview.name) || Date.now() - preview.at > PREVIEW_EVERY_MS)
      preview = { name: `preview-${draftSeq}.png`, at: Date.now() };
    const bytesOfPreview = async () => new Uint8Array(await (await drawPreview()).arrayBuffer());
    add(preview.name, bytesOfPreview);

    const copy = {
      ...account(),
      ...{ docId, draftSeq, ...place, base: { ...base }, doc: withoutPixels(collected.doc, new Set(whole)) },
      ...{ surfaces: drawn, originals, preview: preview.name },
    };
    await send(copy, files);
    stored = new Set(files.keys());
  }

  /** A copy only counts when all its files are there, so that they can be sent in several messages. */
  async function send(
    copy: Omit<Parameters<typeof writeCopy>[0], 'files'>,
    files: ReadonlyMap<string, () => Promise<Uint8Array | null>>,
  ): Promise<void> {
    let part: { name: string; bytes: Uint8Array }[] = [];
    for (const [name, read] of files) {
      const bytes = stored.has(name) ? null : await read();
      if (!bytes) continue;
      const size = part.reduce((sum, file) => sum + file.bytes.length, bytes.length);
      if (part.length > 0 && size > MAX_MESSAGE_BYTES) {
        const answer = await writeCopy({ ...copy, files: part });
        if (answer.ok) return;
        if (answer.error !== 'image_editor_draft_file_missing') throw codedError(answer.error);
        part = [];
      }
      part.push({ name, bytes });
    }
    await unwrap(writeCopy({ ...copy, files: part }));
  }

  return {
    async write(...copy: Parameters<typeof write>): Promise<void> {
      try {
        await write(...copy);
      } catch (error) {
        // Files of the last copy may be gone: the next time sends all of them.
        stored = new Set();
        throw error;
      }
    },
    async discard(): Promise<void> {
      stored = new Set();
      await discardWorkingCopy(docId, draftSeq);
    },
  };
}

/** Few new tiles are stored one by one. Layers with many of them are stored whole. */
function divideSurfaces(
  { doc, surfaces, uncut }: DocumentTiles,
  unsaved: ReadonlyMap<string, Uint8Array>,
): { loose: Set<string>; whole: string[] } {
  const isLong = new Blob([JSON.stringify(doc)]).size > MAX_JSON_BYTES * 0.9;
  const stored = [...surfaces].flatMap(([key, surface]) => {
    if (!surface) return [];
    const fresh = new Set(surface.tiles.flatMap(({ assetId }) => (unsaved.has(assetId) ? assetId : [])));
    return { key, fresh, newTiles: fresh.size };
  });
  const beyond = isLong ? stored.map(({ key }) => key) : surfacesBeyond(MAX_LOOSE_TILES - uncut.length, stored);
  const whole = new Set([...uncut, ...beyond]);
  const loose = stored.flatMap(({ key, fresh }) => (whole.has(key) ? [] : [...fresh]));
  return { loose: new Set(loose), whole: [...whole] };
}

/** Keeps the boxes of the layers. */
function withoutPixels(doc: ImageDocument, keys: ReadonlySet<string>): ImageDocument {
  if (keys.size === 0) return doc;
  const layers = mapLayers(doc.layers, (layer) => {
    const { mask } = layer;
    const masked = mask && keys.has(`${layer.id}:mask`) ? { ...layer, mask: { ...mask, pixels: null } } : layer;
    return masked.type === 'raster' && keys.has(`${layer.id}:pixels`) ? { ...masked, pixels: null } : masked;
  });
  return { ...doc, layers };
}
