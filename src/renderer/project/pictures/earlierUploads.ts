/**
 * Handles the uploads that this board session has not started: it continues them, restores nodes that were lost with an
 * earlier window, and ends the uploads of deleted images.
 */

import { messageOf } from '../../../shared/errors/codedError.ts';
import type { BoardId } from '../../../shared/ids.ts';
import { buildRecoveredImageNode } from '../../board/nodes/picture/newPicture.ts';
import type { OpenBoard } from '../../board/store/openBoard.ts';
import { failureState, type PictureUploadList } from './pictureUploads.ts';
import type { PlacedPictures } from './placedPictures.ts';
import type { PictureUploadClient, UploadElsewhere, UploadRecord } from './uploadClient.ts';
import type { UploadNodes } from './uploadNodes.ts';

interface EarlierUploadsOptions {
  canvasId: BoardId;
  board: OpenBoard;
  calls: PictureUploadClient;
  uploads: PictureUploadList;
  nodes: UploadNodes;
  placed: PlacedPictures;
  isClosed: () => boolean;
}

const FILE_MISSING = 'asset_local_first_local_file_unavailable';
const POLL_ELSEWHERE_MS = 5_000;

export function createEarlierUploads(options: EarlierUploadsOptions) {
  const { canvasId, board, calls, uploads, nodes, placed, isClosed } = options;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let shown: readonly UploadElsewhere[] = [];

  /** Call it once, when the board is opened. */
  async function followUp(): Promise<void> {
    const { records, elsewhere } = await calls.list();
    if (isClosed()) return;
    showElsewhere(elsewhere);
    const kept = placed.all();
    // The uploads of a team are listed by project, so some of them can belong to its other boards.
    const isOfOtherBoard = (operationId: string) =>
      calls.removesUnfinished === true && kept.has(operationId) && kept.get(operationId) !== canvasId;
    const left = records.filter(
      ({ transferId, operationId, isAbandoned, nodeId }) =>
        !uploads.has(transferId) && !isOfOtherBoard(operationId) && (!isAbandoned || nodes.hasNode(nodeId)),
    );
    const isPlaced = ({ operationId }: UploadRecord) => kept.has(operationId);
    const isOnBoard = (record: UploadRecord) =>
      isPlaced(record) ? nodes.isShown(record) : nodes.hasNode(record.nodeId);
    const following = left.filter(isOnBoard).map(uploads.follow);
    const missing = left.filter((record) => !isOnBoard(record));
    following.push(...missing.filter(isPlaced).map((record) => uploads.checks.run(() => removeDeletedImage(record))));
    const lost = missing.filter((record) => !isPlaced(record));
    const areHere = await Promise.all(lost.map((record) => uploads.checks.run(() => hasLocalFile(record))));
    const back = lost.filter((_, index) => areHere[index]);
    if (!isClosed() && back.length) {
      const restored = back.map((record) => buildRecoveredImageNode(record, record));
      if (board.edit([{ type: 'nodes.add', nodes: restored }], 'none').ok) following.push(...back.map(uploads.follow));
    }
    following.push(takeOver(records));
    await Promise.all(following);
  }

  /**
   * Continues uploads to the team whose images have come to this board: by undo, or pasted from another board of the
   * project. Nobody else would, because only one board of a project is open at a time.
   */
  async function takeOver(records: readonly UploadRecord[]): Promise<void> {
    if (!calls.removesUnfinished) return;
    const known = new Set(uploads.all().map(({ assetId }) => assetId));
    // An image can have several ended uploads. If one is still open, it is enough to continue that.
    for (const record of records.toSorted((a, b) => Number(a.isAbandoned ?? false) - Number(b.isAbandoned ?? false))) {
      if (known.has(record.assetId) || !nodes.isShown(record)) continue;
      known.add(record.assetId);
      const isStored = record.isAbandoned && (await calls.isStored?.(record.assetId).catch(() => false));
      if (isClosed()) return;
      if (!isStored) void uploads.follow(record);
    }
  }

  /** Polls while the board shows such images, because their results are only sent to the other board. */
  function showElsewhere(others: readonly UploadElsewhere[]): void {
    const onBoard = nodes.assetIds();
    const own = new Set(uploads.all().map(({ operationId }) => operationId));
    shown = others.filter(({ assetId, operationId }) => onBoard.has(assetId) && !own.has(operationId));
    uploads.showElsewhere(shown);
    clearTimeout(timer);
    if (shown.length && !isClosed()) timer = setTimeout(poll, POLL_ELSEWHERE_MS);
  }

  async function poll(): Promise<void> {
    const listed = await calls.list().catch(() => null); // If it fails, the next poll may succeed.
    if (isClosed()) return;
    showElsewhere(listed?.elsewhere ?? shown);
    await takeOver(listed?.records ?? []);
  }

  /**
   * Removes the upload of an image that was deleted in an earlier window. Unfinished uploads of personal boards continue,
   * because another board may have a copy.
   */
  async function removeDeletedImage(record: UploadRecord): Promise<void> {
    const { state, errorCode, operationId } = record;
    const isEnded = state === 'succeeded_unacked' || (state === 'failed' && failureState(errorCode) !== 'waiting');
    if (!isEnded && !calls.removesUnfinished) return;
    try {
      await calls.remove(record);
      // Not after a failure. Otherwise, the next window would consider the image lost and restore it.
      placed.forget(operationId);
    } catch (error) {
      console.warn('[board] picture not removed:', messageOf(error));
    }
  }

  /**
   * Returns false if the image file is missing: the computer crashed before it was written, so nobody has seen the
   * image.
   */
  async function hasLocalFile(record: UploadRecord): Promise<boolean> {
    try {
      await calls.resume(record);
      return true;
    } catch (error) {
      if (messageOf(error) === FILE_MISSING) await calls.remove(record).catch(() => {});
      return false;
    }
  }

  return {
    followUp,
    /** Call it when the board has new images: their uploads may belong to other boards. */
    poll,
    close: () => clearTimeout(timer),
  };
}
