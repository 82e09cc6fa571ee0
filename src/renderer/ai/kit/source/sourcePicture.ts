/** The picture that a tool page works on, from wherever it was chosen. */
import type { BoardNode } from '../../../../shared/board/model.ts';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { namesTeamBoard } from '../../../../shared/teams/teamValues.ts';
import { preparePictures, readPictures } from '../../../board/clipboard/importPictures.ts';
import { nodeDisplayTitle } from '../../../board/nodes/nodeDisplayTitle.ts';
import { readPictureFile } from '../../../board/nodes/picture/readPicture.ts';
import { currentExpectedUserId, invokeMain } from '../../../bridge/index.ts';
import type { TextKey } from '../../../locales/index.ts';
import { accountAssets } from '../../../project/pictures/accountAssets.ts';
import { prepareImage } from '../../../project/pictures/prepareImage.ts';
import { type ShownBoard, shownAssetId } from '../../board/shownPicture.ts';
import { storePicture } from '../../run/storePicture.ts';
import { assetsOfBoard } from './sourceAssets.ts';

export interface SourcePicture {
  assetId: string;
  name: string;
  /** The board that the picture is on, which may belong to somebody else. Null for the account's own pictures. */
  boardId: string | null;
  /** The node that shows it. Results are placed beside it. */
  nodeId: string | null;
}

/** A picture that cannot be used, with a message that says why. */
export type SourceFailure = 'notAPicture' | 'tooLarge' | 'notUploaded' | 'missing';

export const SOURCE_FAILURES: Readonly<Record<SourceFailure, TextKey>> = {
  notAPicture: 'aiTools:source.notAPicture',
  tooLarge: 'aiTools:source.tooLarge',
  notUploaded: 'aiTools:source.notUploaded',
  missing: 'aiTools:source.missing',
};

/** Larger files would take the memory of the window, and no image model reads them. */
const MOST_BYTES = 100 * 1024 * 1024;

/** As the board shows it: a rotated picture is stored as a picture of its own. */
export async function sourceOfNode(place: ShownBoard, node: BoardNode): Promise<SourcePicture> {
  const assetId = await shownAssetId(place, node);
  return { assetId, name: nodeDisplayTitle(node), boardId: place.board.boardId, nodeId: node.id };
}

/** Stores a file of this computer, so that the run can be repeated. */
export async function sourceOfFile(file: File): Promise<SourcePicture> {
  if (file.size > MOST_BYTES) throw sourceFailure('tooLarge');
  const read = await readPictures([file]);
  const picture = read.pictures[0] ?? (await preparePictures({ prepareImage }, read.others)).pictures[0];
  if (!picture) throw sourceFailure('notAPicture');
  const use = { boardId: null, feature: 'source', inBackground: true } as const;
  const assetId = await storePicture(picture.image, use).catch((cause) => {
    throw sourceFailure('notUploaded', cause);
  });
  return { assetId, name: file.name.replace(/\.[^.]*$/, ''), boardId: null, nodeId: null };
}

/**
 * The id that the server can read for a result on this board. The server of a team reads only the team's store, and for
 * the account's own boards it reads only pictures of the account. Others are copied there first.
 */
export async function sourceFor(source: SourcePicture, boardId: string | null, feature: string): Promise<string> {
  const assets = assetsOfBoard(source.boardId);
  const isReadable = source.boardId === boardId || (!namesTeamBoard(boardId) && assets === accountAssets);
  if (!isReadable) return copyPictureFor(source, boardId, feature);
  await waitForUpload(source.assetId);
  return source.assetId;
}

/** Chosen files are shown before they are uploaded. Other people would not see a result whose source is missing. */
async function waitForUpload(assetId: string): Promise<void> {
  const expectedUserId = currentExpectedUserId();
  if (!expectedUserId) return;
  await invokeMain('asset:await-background-upload', { expectedUserId, assetId }).catch((cause) => {
    throw sourceFailure('notUploaded', cause);
  });
}

/**
 * Uploads a copy for a result on this board, so that other people and other computers can reopen the result. Pictures that
 * were taken from the online library are only on this computer before.
 */
export async function copyPictureFor(
  { assetId, boardId: from }: Pick<SourcePicture, 'assetId' | 'boardId'>,
  boardId: string | null,
  feature: string,
): Promise<string> {
  return storePicture(await readPictureFile(assetsOfBoard(from), assetId), { boardId, feature });
}

/**
 * The same for pictures that settings name by their id alone. They are the account's own, or on the board whose result the
 * settings were restored from.
 */
export async function settingsPictureFor(assetId: string, boardId: string | null, feature: string): Promise<string> {
  return namesTeamBoard(boardId) ? copyPictureFor({ assetId, boardId }, boardId, feature) : assetId;
}

const PREFIX = 'source_picture_';

export function sourceFailure(failure: SourceFailure, cause?: unknown): Error {
  return codedError(`${PREFIX}${failure}`, { cause });
}

export function failureOfSource(error: unknown): SourceFailure {
  const name = codeOf(error)?.replace(PREFIX, '') ?? '';
  return Object.hasOwn(SOURCE_FAILURES, name) ? (name as SourceFailure) : 'missing';
}
