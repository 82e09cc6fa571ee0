import { Suspense, useEffect, useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { mayHaveFilesOfOthers } from '../../../shared/board/access/boardSharingMode.ts';
import { createCanvas } from '../../board/canvas/canvas.ts';
import type { AssetImportContext } from '../../board/clipboard/assetImportScope.ts';
import { PeopleLayer } from '../../board/people/PeopleLayer.tsx';
import { createOwnPresence } from '../../board/people/people.ts';
import { BoardScreen } from '../../board/screen/BoardScreen.tsx';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { markStartup } from '../../platform/session/startupReport.ts';
import { projectNameOf } from '../../project/exportNames.ts';
import { projects } from '../../project/index.ts';
import { BoardSessionContext } from '../../project/session/BoardSessionContext.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { useOpenBoard } from '../../project/session/useOpenBoard.ts';
import { findBoard } from '../../project/state/projectsState.ts';
import { leaveBoard, showBoardTab } from '../../project/tabs.ts';
import { ReviewPanel } from '../../sharing/reviews/ReviewPanel.tsx';
import { Opening, useIsPhone } from '../../ui/index.ts';
import { BoardBar } from './BoardBar.tsx';
import styles from './BoardPage.module.css';
import { ReviewOnBoard, useBoardReview } from './BoardReview.tsx';
import { BOARD_FEATURES } from './boardFeatures.ts';
import { OpeningFailure } from './OpeningFailure.tsx';
import { MobileBoardBar } from './phone/MobileBoardBar.tsx';

/** Load all texts of the board features at once. A text that is loaded later would hide the page for a moment. */
const BOARD_TEXTS = [
  'common',
  'project',
  'canvas',
  'tools',
  'activity',
  'textToImage',
  'img2style',
  'pages',
  'phone',
] as const;

export default function BoardPage({ params: { id = '', canvas } }: PageProps) {
  useTranslation(BOARD_TEXTS);
  const opening = useOpenBoard(id, canvas ?? null);
  const isListed = useStore(projects.store, (state) => findBoard(state.projects, id) !== null);
  useEffect(() => {
    if (isListed) showBoardTab(id);
  }, [id, isListed]);
  useEffect(() => () => leaveBoard(id), [id]);
  useEffect(() => markStartup('boardAppFirstRender'), []);

  if (opening.status === 'opening') return <Opening isBoard />;
  if (opening.status === 'failed') return <OpeningFailure failure={opening} />;
  return <ShownBoard key={opening.session.canvasId} session={opening.session} />;
}

/** Content that is copied from a board that is or was shared may contain images of other people. */
function assetContextOf({ boardId, canvasId, people, viewOnly }: BoardSession): AssetImportContext {
  const row = findBoard(projects.store.getState().projects, boardId)?.board;
  const hasOthers = people !== null || viewOnly === 'shared' || mayHaveFilesOfOthers(row);
  return { liveBoardId: boardId, canvasId, assetReadBoardId: hasOthers ? boardId : null };
}

function ShownBoard({ session }: { session: BoardSession }) {
  const { board, assets, canvasId: viewId, people } = session;
  // Keep the canvas when sharing starts or ends, so that the selected tool and unfinished text are not lost.
  const presence = useMemo(() => createOwnPresence({ show: (shown) => session.people?.show(shown) }), [session]);
  const canvas = useMemo(
    () =>
      createCanvas({
        board,
        assets,
        features: BOARD_FEATURES,
        viewId,
        publishDrag: presence.drag,
        assetContext: () => assetContextOf(session),
        projectName: () => projectNameOf(session.boardId),
      }),
    [board, assets, viewId, presence, session],
  );
  const review = useBoardReview(session.boardId);
  const isPhone = useIsPhone();
  useEffect(() => session.show(), [session]);
  useEffect(() => {
    markStartup('boardRestored');
    return () => canvas.dispose();
  }, [canvas]);
  return (
    <BoardSessionContext value={session}>
      <div className={styles.page}>
        <div className={styles.canvas}>
          <BoardBar session={session} canvas={canvas} review={review} />
          <BoardScreen canvas={canvas} controls={isPhone && <MobileBoardBar />}>
            {people && <PeopleLayer people={people} presence={presence} />}
            {review && <ReviewOnBoard session={session} review={review} />}
            {BOARD_FEATURES.map(({ id, Overlay }) => Overlay && <Overlay key={id} />)}
          </BoardScreen>
        </div>
        <Suspense fallback={null}>
          {BOARD_FEATURES.map(({ id, SidePanel }) => SidePanel && <SidePanel key={id} canvas={canvas} />)}
          {review && <ReviewPanel review={review} canvas={canvas} />}
        </Suspense>
      </div>
    </BoardSessionContext>
  );
}
