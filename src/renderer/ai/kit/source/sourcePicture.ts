/** The source picture of a tool page, from any place. */

import type { BoardNode } from '../../../../shared/board/model.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { layersOf } from '../../../../shared/layers/layerStack.ts';
import type { MaterialSize } from '../../../../shared/library/materialSize.ts';
import { MAX_AI_SOURCE_BYTES } from '../../../../shared/limits.ts';
import { recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { nameWithoutExtension } from '../../../../shared/records/texts.ts';
import { namesTeamBoard } from '../../../../shared/teams/teamValues.ts';
import { preparePictures, readPictures } from '../../../board/clipboard/importPictures.ts';
import { nodeDisplayTitle } from '../../../board/nodes/nodeDisplayTitle.ts';
import { type NodePicture, pictureOf, turnsOf } from '../../../board/nodes/picture/pictureOf.ts';
import { readPictureFile } from '../../../board/nodes/picture/readPicture.ts';
import { currentExpectedUserId, invokeMain } from '../../../bridge/index.ts';
import type { TextKey } from '../../../locales/index.ts';
import { type CommonFailure, commonFailureOf } from '../../../platform/errors/commonFailures.ts';
import { canEditProjectItems } from '../../../project/access/editRights.ts';
import { projects } from '../../../project/index.ts';
import { accountAssets } from '../../../project/pictures/accountAssets.ts';
import { prepareImage } from '../../../project/pictures/prepareImage.ts';
import { findBoard } from '../../../project/state/projectsState.ts';
import { type ShownBoard, shownAssetId } from '../../board/shownPicture.ts';
import { failureText } from '../../run/failures.ts';
import { storePicture } from '../../run/storePicture.ts';
import { assetsOfBoard } from './sourceAssets.ts';

export interface SourcePicture {
  assetId: string;
  name: string;
  /** The board that contains the picture, which may belong to another user. Null for the account's own pictures. */
  boardId: ProjectId | null;
  /** The node that shows the picture. Results are placed beside it. */
  nodeId: string | null;
  /** Undefined for pictures from other places. */
  photo?: BoardPhoto;
  /** Set for pictures of the account's library and of boards. */
  materialSize?: MaterialSize;
}

/**
 * A photo on a board before its layers and its rotation were applied. It stays the same when the photo gets new
 * layers.
 */
export interface BoardPhoto {
  assetId: string;
  turns: NodePicture['turns'];
}

/** The reason why a picture can't be used. Each has its own error message. */
export type SourceFailure = CommonFailure | 'notAPicture' | 'tooLarge' | 'notUploaded' | 'missing';

export const SOURCE_FAILURES: Readonly<Record<SourceFailure, TextKey>> = {
  notAPicture: 'aiTools:source.notAPicture',
  tooLarge: 'aiTools:source.tooLarge',
  notUploaded: 'aiTools:source.notUploaded',
  missing: 'aiTools:source.missing',
  offline: 'common:changeFailures.offline',
  diskFull: 'common:changeFailures.diskFull',
  serverBusy: 'common:changeFailures.serverBusy',
  signInAgain: 'common:changeFailures.signInAgain',
  storageFull: 'common:changeFailures.storageFull',
  teamStorageFull: 'common:changeFailures.teamStorageFull',
  updateNeeded: 'common:changeFailures.updateNeeded',
};

/** Returns the picture as the board shows it. If it is rotated, a rotated copy is stored. */
export async function sourceOfNode(place: ShownBoard, node: BoardNode): Promise<SourcePicture> {
  const { boardId } = place.board;
  const name = nodeDisplayTitle(node);
  if (pictureOf(node).turns && isViewedTeamBoard(boardId)) {
    return { assetId: await shownAssetId(place, node, { boardId: null }), name, boardId: null, nodeId: null };
  }
  return { assetId: await shownAssetId(place, node), name, boardId, nodeId: node.id, photo: photoOfNode(node) };
}

/** The storage of a team refuses pictures from users who can only view the board. */
function isViewedTeamBoard(boardId: ProjectId): boolean {
  const found = namesTeamBoard(boardId) ? findBoard(projects.store.getState().projects, boardId) : null;
  return found !== null && !canEditProjectItems(found);
}

export function photoOfNode(node: BoardNode): BoardPhoto {
  const { assetId, turns } = pictureOf(node);
  return { assetId: layersOf(node)?.base.sourceAssetId ?? assetId ?? '', turns };
}

export function readPhoto(saved: unknown): BoardPhoto | null {
  const { assetId, turns } = recordOf(saved);
  return textOf(assetId) ? { assetId: textOf(assetId), turns: turnsOf(Number(turns) * 90) } : null;
}

/** Stores a local file, so that the run can be repeated. */
export async function sourceOfFile(file: File): Promise<SourcePicture> {
  if (file.size > MAX_AI_SOURCE_BYTES) throw sourceFailure('tooLarge');
  const read = await readPictures([file]);
  const picture = read.pictures[0] ?? (await preparePictures({ prepareImage }, read.others)).pictures[0];
  if (!picture) throw sourceFailure('notAPicture');
  const use = { boardId: null, feature: 'source', inBackground: true } as const;
  const assetId = await storePicture(picture.image, use).catch((cause) => {
    throw sourceFailure('notUploaded', cause);
  });
  return { assetId, name: nameWithoutExtension(file.name), boardId: null, nodeId: null };
}

/**
 * Returns an asset id that the server can read for a result on this board. For a team board, the server only reads
 * pictures in the team's storage, and for the account's own boards, only pictures of the account. Other pictures are
 * copied there first.
 */
export async function sourceFor(source: SourcePicture, boardId: ProjectId | null, feature: string): Promise<string> {
  const assets = assetsOfBoard(source.boardId);
  const isReadable = source.boardId === boardId || (!namesTeamBoard(boardId) && assets === accountAssets);
  if (!isReadable) return copyPictureFor(source, boardId, feature);
  await waitForUpload(source.assetId);
  return source.assetId;
}

/** Returns the picture for settings, which only store its id. Pictures of other users are copied to the account. */
export async function referencePicture(picture: SourcePicture): Promise<SourcePicture> {
  return { ...picture, assetId: await sourceFor(picture, null, 'reference'), boardId: null, nodeId: null };
}

/**
 * A chosen file is shown before its upload has finished. The run must wait for it, because other users could otherwise
 * see a result without its source.
 */
async function waitForUpload(assetId: string): Promise<void> {
  const expectedUserId = currentExpectedUserId();
  if (!expectedUserId) return;
  await invokeMain('asset:await-background-upload', { expectedUserId, assetId }).catch((cause) => {
    throw sourceFailure('notUploaded', cause);
  });
}

/**
 * Uploads a copy for a result on this board, so that the result can be reopened by other users and on other computers.
 * Pictures of the online library only exist on this computer before.
 */
export async function copyPictureFor(
  { assetId, boardId: from }: Pick<SourcePicture, 'assetId' | 'boardId'>,
  boardId: ProjectId | null,
  feature: string,
): Promise<string> {
  return storePicture(await readPictureFile(assetsOfBoard(from), assetId), { boardId, feature });
}

/**
 * Does the same for pictures that are stored in settings by their id. They belong to the account, or to the board whose
 * result the settings were restored from.
 */
export async function settingsPictureFor(assetId: string, boardId: ProjectId | null, feature: string): Promise<string> {
  return namesTeamBoard(boardId) ? copyPictureFor({ assetId, boardId }, boardId, feature) : assetId;
}

const PREFIX = 'source_picture_';

export function sourceFailure(failure: SourceFailure, cause?: unknown): Error {
  return codedError(`${PREFIX}${failure}`, { cause });
}

export function isSourceFailure(error: unknown): boolean {
  return codeOf(error)?.startsWith(PREFIX) ?? false;
}

/** Preparing a picture for a run also stores copies and masks, which can fail for other reasons than the picture. */
export function sourceFailureText(error: unknown): string {
  return failureText(messageOf(error), SOURCE_FAILURES[failureOfSource(error)]);
}

export function failureOfSource(error: unknown): SourceFailure {
  const name = codeOf(error)?.replace(PREFIX, '') ?? '';
  // Otherwise, a picture would seem to be missing without a connection, or not uploaded because of it on a full disk.
  const common = commonFailureOf(error) ?? commonFailureOf(recordOf(error).cause);
  return common ?? (Object.hasOwn(SOURCE_FAILURES, name) ? (name as SourceFailure) : 'missing');
}
