/** The local copy of an open document. It contains the changes that are not on the server yet, and survives a crash. */

import type { Calls } from '../../../../shared/channels/index.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { BoardId, ProjectId } from '../../../../shared/ids.ts';
import type { ImageEditorDraft, ImageEditorDraftSummary } from '../../../../shared/imageEditor/draft.ts';
import type { ImageDocument } from '../../../../shared/imageEditor/imageDocument.ts';
import { isImageDocument } from '../../../../shared/imageEditor/imageDocumentShape.ts';
import { listOf, parsedJson, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { currentExpectedUserId, invokeMain } from '../../../bridge/index.ts';
import type { SurfaceTiles } from './surfaceTiles.ts';
import { arrangeTiles, digestOf, joinTiles, packOf, splitTiles, type TilePack } from './tilePacks.ts';

export interface WorkingCopyPlace {
  boardId: ProjectId | null;
  nodeId: string | null;
  fileName: string;
}

/** The saved version that the copy is based on; `saveId` is null for a document that was never saved. */
export interface WorkingCopyBase {
  saveId: string | null;
  /** Saves whose answer was lost. They may have reached the server. */
  attempts: readonly string[];
  /** The board on which the document is shown, because a project can have several. */
  canvasId?: BoardId | null;
}

/** The window is blocked while a message is sent, so large data is divided into several messages. */
const MAX_MESSAGE_BYTES = 4_000_000;

/** Throws if the answer contains an error code. */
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

export async function listWorkingCopies(boardId?: ProjectId): Promise<readonly ImageEditorDraftSummary[]> {
  const request = { ...account(), ...(boardId && { boardId }) };
  return (await unwrap(invokeMain('image-editor-draft:list', request))).drafts;
}

/** Returns null if there is no working copy. */
export async function readWorkingCopy(docId: string): Promise<ImageEditorDraft | null> {
  const answer = await invokeMain('image-editor-draft:read', { ...account(), docId });
  if (answer.ok) return answer.draft;
  if (answer.error === 'image_editor_draft_missing') return null;
  throw codedError(answer.error);
}

/** Returns the board on which the document of a working copy is shown, or null if it is unknown. */
export async function canvasOfWorkingCopy(docId: string): Promise<BoardId | null> {
  const draft = await readWorkingCopy(docId).catch(() => null); // Opening the document reports the error.
  return textOf(draft?.base?.canvasId) || null;
}

export async function readWorkingFile(docId: string, name: string): Promise<Uint8Array<ArrayBuffer>> {
  const { bytes } = await unwrap(invokeMain('image-editor-draft:read-file', { ...account(), docId, name }));
  return new Uint8Array(bytes);
}

export async function discardWorkingCopy(docId: string, upToSeq?: number): Promise<void> {
  await unwrap(invokeMain('image-editor-draft:discard', { ...account(), docId, ...(upToSeq && { upToSeq }) }));
}

/**
 * The content of the separate layer file. The record of a working copy only has room for about 1,400 tiles. The packs
 * contain the tiles that are not on the server.
 */
interface Contents {
  layers: ImageDocument['layers'];
  packs: readonly TilePack[];
}

export interface OpenedCopy {
  doc: ImageDocument;
  packs: readonly TilePack[];
  /** Keyed by asset id. */
  tiles: Map<string, Uint8Array>;
}

export async function openWorkingCopy({ docId, doc, base }: ImageEditorDraft): Promise<OpenedCopy> {
  const file = await readWorkingFile(docId, nameOf(textOf(base?.contents)));
  const contents = recordOf(parsedJson(new TextDecoder().decode(file)));
  const whole = { ...doc, layers: contents.layers };
  if (!isImageDocument(whole)) throw codedError('image_editor_draft_invalid');
  const packs = listOf(contents.packs) as readonly TilePack[];
  const tiles = new Map<string, Uint8Array>();
  for (const pack of packs) {
    for (const [assetId, bytes] of splitTiles(pack, await readWorkingFile(docId, nameOf(pack.id))))
      tiles.set(assetId, bytes);
  }
  return { doc: whole, packs, tiles };
}

const nameOf = (id: string) => `${id}.bin`;

/** The files that already exist when a document is opened from its working copy. */
interface EarlierCopy {
  draftSeq: number;
  packs: readonly TilePack[];
}

type Files = ReadonlyMap<string, () => Uint8Array | null | Promise<Uint8Array>>;

/** Sends the files in several messages. The copy only becomes valid once all of its files have arrived. */
async function send(
  copy: Omit<Parameters<typeof writeCopy>[0], 'files'>,
  files: Files,
  stored: ReadonlySet<string> = new Set(),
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

export function createWorkingCopyWriter(
  docId: string,
  tiles: SurfaceTiles,
  place: WorkingCopyPlace,
  earlier: EarlierCopy = { draftSeq: 0, packs: [] },
) {
  // Must be higher than the numbers of all previous copies, including discarded ones. Unlike `Date.now()`, this time
  // never goes back when the clock is corrected.
  let draftSeq = Math.max(earlier.draftSeq, Math.floor(performance.timeOrigin + performance.now()));
  let { packs } = earlier;
  /** The names of the files in the last copy. */
  let stored = new Set(packs.map(({ id }) => nameOf(id)));

  async function write(doc: ImageDocument, base: WorkingCopyBase, drawPreview: () => Promise<Blob>) {
    draftSeq += 1;
    const { kept, added } = arrangeTiles(packs, tiles.unsavedSizes(doc));
    packs = [...kept, ...(await Promise.all(added.map(packOf)))];
    const { layers, ...frame } = doc;
    const contents = new TextEncoder().encode(JSON.stringify({ layers, packs } satisfies Contents));
    const contentsId = await digestOf(contents);
    const preview = `preview-${draftSeq}.png`;

    /** Files are only created when they are sent, so that files that already exist cost nothing. */
    const files = new Map<string, () => Uint8Array | null | Promise<Uint8Array>>([
      ...packs.map((pack) => [nameOf(pack.id), () => joinTiles(pack, tiles.unsaved)] as const),
      [nameOf(contentsId), () => contents],
      [preview, async () => new Uint8Array(await (await drawPreview()).arrayBuffer())],
    ]);
    const copy = {
      ...account(),
      docId,
      draftSeq,
      ...place,
      base: { ...base, contents: contentsId },
      doc: { ...frame, layers: [] },
      originals: Object.fromEntries([...packs.map(({ id }) => id), contentsId].map((id) => [id, nameOf(id)])),
      preview,
    };
    await send(copy, files, stored);
    stored = new Set(files.keys());
  }

  return {
    async write(...copy: Parameters<typeof write>): Promise<void> {
      try {
        await write(...copy);
      } catch (error) {
        // The files of the last copy may be missing, so the next call sends all files again.
        packs = [];
        stored = new Set();
        throw error;
      }
    },
    async discard(): Promise<void> {
      packs = [];
      stored = new Set();
      await discardWorkingCopy(docId, draftSeq);
    },
  };
}
