/** The storage of an open board that is shared. */

import { createStore } from 'zustand/vanilla';
import type { BoardRecord } from '../../../shared/board/records.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import type { TeamAssetAuthorityKind } from '../../../shared/teamAssets/uploadV2Messages.ts';
import { dataUrlOf } from '../../board/assets/dataUrlOf.ts';
import { invokeMain } from '../../bridge/index.ts';
import { accountAssets, createAccountAssets, createBoardAssets, type StoredAssets } from '../pictures/accountAssets.ts';
import { isReadableOnBoard } from '../pictures/isReadableOnBoard.ts';
import { createRecentPictures, type RecentPictures } from '../pictures/recentPictures.ts';
import { createTeamUploadClient } from '../pictures/team/teamUploads.ts';
import type { PictureUploadClient } from '../pictures/uploadClient.ts';
import type { BoardStorage } from '../session/boardSession.ts';
import { createBoardCollaborationController } from './boardCollaborationController.ts';
import { createBoardProfiles } from './boardProfiles.ts';
import { createLiveBackEnd } from './liveBackEnd.ts';
import { createLiveBody } from './liveBody.ts';
import { type BoardCollaborationState, isFinal } from './liveState.ts';
import { createUnsentEdits, type LivePlace } from './unsentEdits.ts';

export interface LiveStorageOptions {
  place: LivePlace;
  projectName: () => string;
  /** Owners can go on editing when sharing ends; their edits then go to the board's row. */
  isOwn: boolean;
  /** Don't open the local copy of the document, which may be left over from earlier sharing. */
  needsServer?: boolean;
  /** Why the account may edit the board, if that belongs to a team. */
  teamAuthority?: TeamAssetAuthorityKind | null;
  /** The time of the last save on the server, if it is known. */
  savedAt?: BoardRecord['updatedAt'];
}

/** Rejects with the error code of the connection. */
export async function openLiveStorage({
  place,
  projectName,
  isOwn,
  needsServer = false,
  teamAuthority: authorityKind = null,
  savedAt = null,
}: LiveStorageOptions): Promise<BoardStorage> {
  const unsent = createUnsentEdits(place, projectName);
  const controller = createBoardCollaborationController({ place, unsent, network: window });
  try {
    await controller.open({ needsServer });
  } catch (error) {
    await controller.dispose();
    throw error;
  }
  const { profiles, learn } = createBoardProfiles(place, invokeMain);
  const loadProfiles = ({ participants }: BoardCollaborationState) =>
    void learn(participants.map(({ actorUserId }) => actorUserId));
  loadProfiles(controller.state.getState());
  controller.state.subscribe((state, before) => {
    if (state.participants !== before.participants) loadProfiles(state);
  });
  const recent = createRecentPictures(controller.binding.snapshot, savedAt);
  controller.subscribe(() => recent.follow(controller.binding.snapshot));
  const accessOf = ({ status, reason, scope }: BoardCollaborationState) => {
    const isOver = status === 'closed' && isFinal(reason) && !isOwn;
    return isOver || scope !== 'read-write' ? 'read-only' : 'read-write';
  };
  const { userId: expectedUserId, boardId } = place;
  const uploads = authorityKind && createTeamUploadClient(invokeMain, { expectedUserId, boardId, authorityKind });
  return {
    uploads,
    body: createLiveBody(controller, isOwn),
    backEnd: createLiveBackEnd(controller),
    stored: picturesOf(boardId, { recent, uploads }),
    people: {
      here: controller.state,
      profiles,
      reviewing: createStore<ReadonlySet<string>>(() => new Set()),
      show: controller.showPresence,
      ownSession: controller.ownSession,
    },
    setShown: controller.setShown,
    followAccess(tell) {
      tell(accessOf(controller.state.getState()));
      return controller.state.subscribe((state, before) => {
        if (accessOf(state) !== accessOf(before)) tell(accessOf(state));
      });
    },
  };
}

/** Loads the account's own images, which may not be uploaded yet, and those that other members have added. */
function picturesOf(
  boardId: ProjectId,
  { recent, uploads }: { recent: RecentPictures; uploads: PictureUploadClient | null },
): StoredAssets {
  const others = createAccountAssets({ sharedBoardId: boardId });
  return {
    async loadAsset(assetId, size) {
      const onItsWay = uploads?.imageOnItsWay?.(assetId);
      if (onItsWay) return dataUrlOf(onItsWay);
      const own = await accountAssets.loadAsset(assetId, size);
      // Failed reads are cached for some seconds, so check first whether the image has arrived.
      if (own || (recent.has(assetId) && !(await isReadableOnBoard({ assetId, boardId })))) return own;
      const picture = await others.loadAsset(assetId, size);
      if (picture) recent.delete(assetId);
      return picture;
    },
    isArriving: recent.has,
    readFile: (assetId) => accountAssets.readFile(assetId).catch(() => others.readFile(assetId)),
    // The account's own files can be converted without a connection.
    convertPresentation: createBoardAssets(boardId, accountAssets, others).convertPresentation,
    mediaAddress: others.mediaAddress,
    discardPreview(assetId) {
      accountAssets.discardPreview?.(assetId);
      others.discardPreview?.(assetId);
    },
  };
}
