/** A board that is open here and edited together with others. */
import { createStore } from 'zustand/vanilla';
import { mergeRowEdits, type RowEdits } from '../../../shared/board/collaboration/collaborationCommits.ts';
import { invokeMain } from '../../bridge/index.ts';
import { accountAssets, createAccountAssets, type StoredAssets } from '../pictures/accountAssets.ts';
import { type BoardSession, createWorkSession, type WorkSessionOptions } from '../session/boardSession.ts';
import { createBoardCollaborationController } from './boardCollaborationController.ts';
import { createBoardProfiles } from './boardProfiles.ts';
import { createLiveBackEnd } from './liveBackEnd.ts';
import { createLiveBody } from './liveBody.ts';
import { type BoardCollaborationState, isFinal } from './liveState.ts';
import { createUnsentEdits } from './unsentEdits.ts';

export interface LiveSessionOptions extends Pick<WorkSessionOptions, 'place' | 'row'> {
  /** What this window still owed the row when it became a shared document. */
  rowEdits: RowEdits | null;
  /** Put out of an own board, its person writes on: the edits go back to the row. */
  isOwn: boolean;
}

/** Fails with the code of a connection that could not be made. */
export async function openLiveSession({ place, row, rowEdits, isOwn }: LiveSessionOptions): Promise<BoardSession> {
  const controller = createBoardCollaborationController({ place, unsent: createUnsentEdits(place) });
  try {
    await controller.open();
    if (rowEdits) mergeRowEdits(controller.binding, rowEdits);
  } catch (error) {
    await controller.dispose();
    throw error;
  }
  const { profiles, learn } = createBoardProfiles(place, invokeMain);
  const session = createWorkSession({
    place,
    row,
    body: createLiveBody(controller, isOwn),
    backEnd: createLiveBackEnd(controller),
    stored: picturesOf(place.boardId),
    people: {
      here: controller.state,
      profiles,
      reviewing: createStore<ReadonlySet<string>>(() => new Set()),
      show: controller.showPresence,
      ownSession: controller.ownSession,
    },
  });
  const meet = ({ participants }: BoardCollaborationState) =>
    void learn(participants.map(({ actorUserId }) => actorUserId));
  meet(controller.state.getState());
  const followAccess = (state: BoardCollaborationState) => {
    const isOver = state.status === 'closed' && isFinal(state.reason) && !isOwn;
    session.board.setAccess(isOver || state.scope !== 'read-write' ? 'read-only' : 'read-write');
  };
  followAccess(controller.state.getState());
  controller.state.subscribe((state, before) => {
    if (state.participants !== before.participants) meet(state);
    if (state.scope !== before.scope || state.status !== before.status) followAccess(state);
  });
  return session;
}

/** The own ones, which may not have left this computer yet, and those that others put there. */
function picturesOf(boardId: string): StoredAssets {
  const others = createAccountAssets({ sharedBoardId: boardId });
  return {
    loadAsset: async (assetId, size) =>
      (await accountAssets.loadAsset(assetId, size)) ?? (await others.loadAsset(assetId, size)),
    readFile: (assetId) => accountAssets.readFile(assetId).catch(() => others.readFile(assetId)),
    discardPreview(assetId) {
      accountAssets.discardPreview?.(assetId);
      others.discardPreview?.(assetId);
    },
  };
}
