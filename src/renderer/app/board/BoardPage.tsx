import { Suspense, useEffect, useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { GenerateDock } from '../../ai/board/GenerateDock.tsx';
import { StageLayer } from '../../ai/board/StageLayer.tsx';
import { StylePanel } from '../../ai/board/StylePanel.tsx';
import { HistoryPanel } from '../../ai/history/HistoryPanel.tsx';
import { createCanvas } from '../../board/canvas/canvas.ts';
import { PeopleLayer } from '../../board/people/PeopleLayer.tsx';
import { createOwnPresence } from '../../board/people/people.ts';
import { ReviewPanel } from '../../board/reviews/ReviewPanel.tsx';
import { BoardScreen } from '../../board/screen/BoardScreen.tsx';
import { WaitingNotes } from '../../documents/pages/card/WaitingNotes.tsx';
import { useShownToLibrary } from '../../library/board/libraryOnBoard.ts';
import { openPage } from '../../platform/pages/navigation.ts';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { markStartup } from '../../platform/session/startupReport.ts';
import { projects } from '../../project/index.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { useOpenBoard } from '../../project/session/useOpenBoard.ts';
import { findBoard } from '../../project/state/projectsState.ts';
import { leaveBoard, showBoardTab } from '../../project/tabs.ts';
import { Button, Message } from '../../ui/index.ts';
import { BoardBar } from './BoardBar.tsx';
import styles from './BoardPage.module.css';
import { ReviewOnBoard, useBoardReview } from './BoardReview.tsx';

/** With those of everything that may appear on a board: one that came late would hide the page for a moment. */
const BOARD_TEXTS = ['common', 'project', 'canvas', 'tools', 'activity', 'textToImage', 'img2style', 'pages'] as const;

export default function BoardPage({ params: { id = '', canvas } }: PageProps) {
  const { t } = useTranslation(BOARD_TEXTS);
  const opening = useOpenBoard(id, canvas ?? null);
  const isListed = useStore(projects.store, (state) => findBoard(state.projects, id) !== null);
  useEffect(() => {
    if (isListed) showBoardTab(id);
  }, [id, isListed]);
  useEffect(() => () => leaveBoard(id), [id]);

  if (opening.status === 'opening')
    return <div className={styles.opening} role="status" aria-label={t('list.loading')} />;
  if (opening.status === 'failed') {
    const reason = opening.reason === 'account-changed' ? 'unreachable' : opening.reason;
    return (
      <Message role="alert" title={t(`project:board.${reason}`)} detail={t(`project:board.${reason}Detail`)}>
        {reason !== 'gone' && (
          <Button variant="primary" onClick={opening.retry}>
            {t('actions.retry')}
          </Button>
        )}
        {reason === 'unreadable' && (
          <Button variant="danger" onClick={() => void opening.dropUnreadable()}>
            {t('project:board.dropUnreadable')}
          </Button>
        )}
        <Button onClick={() => openPage('home')}>{t('pages.backHome')}</Button>
      </Message>
    );
  }
  return <ShownBoard key={opening.session.canvasId} session={opening.session} />;
}

function ShownBoard({ session }: { session: BoardSession }) {
  const { board, assets, canvasId: viewId, people } = session;
  // People come and go with the sharing; the canvas stays, with its tool and what is being written on it.
  const presence = useMemo(() => createOwnPresence({ show: (shown) => session.people?.show(shown) }), [session]);
  const canvas = useMemo(
    () => createCanvas({ board, assets, viewId, publishDrag: presence.drag }),
    [board, assets, viewId, presence],
  );
  const review = useBoardReview(session.boardId);
  useShownToLibrary(canvas);
  useEffect(() => {
    markStartup('boardRestored');
    return () => canvas.dispose();
  }, [canvas]);
  return (
    <div className={styles.page}>
      <div className={styles.canvas}>
        <BoardBar session={session} review={review} />
        <BoardScreen canvas={canvas}>
          {people && <PeopleLayer people={people} presence={presence} />}
          {review && <ReviewOnBoard session={session} review={review} />}
          <WaitingNotes canvas={canvas} session={session} />
          <GenerateDock />
          <StageLayer />
        </BoardScreen>
      </div>
      <Suspense fallback={null}>
        <StylePanel canvas={canvas} />
        <HistoryPanel canvas={canvas} />
        {review && <ReviewPanel review={review} canvas={canvas} />}
      </Suspense>
    </div>
  );
}
