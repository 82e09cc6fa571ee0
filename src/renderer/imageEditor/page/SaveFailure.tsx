import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { openPage } from '../../platform/pages/navigation.ts';
import { changeFailureOf } from '../../project/commands/changeFailure.ts';
import { projects } from '../../project/index.ts';
import { Button } from '../../ui/index.ts';
import type { ImageDocSession } from '../document/session.ts';
import styles from './OpenedDocument.module.css';
import type { EditorPlace } from './openRequests.ts';
import { BOARD_DELETED, noteSavedLater, PROJECT_GONE } from './useDocumentSession.ts';

interface SaveFailureProps {
  session: ImageDocSession;
  place: EditorPlace;
}

/** Tells the user why the last save failed, and what helps. */
export function SaveFailure({ session, place: { boardId, canvasId } }: SaveFailureProps) {
  const { t } = useTranslation(['imageEditor', 'common']);
  const { status, errorCode } = useStore(session.state);
  const isListed = useStore(projects.store, () => boardId !== null && !projects.isDeleted(boardId));
  if (status !== 'unsaved' || errorCode === null) return null;
  const failure = changeFailureOf({ code: errorCode });
  const reason =
    failure === 'changedMeanwhile'
      ? t('save.changedMeanwhile')
      : t(`common:changeFailures.${failure}`, { code: errorCode });
  let [text, label, run]: [string, string, () => void] = [
    `${t('save.failed')}. ${reason}`,
    t('save.retry'),
    () => void session.save(),
  ];
  if (!isListed || errorCode === PROJECT_GONE || errorCode === 'image_doc_board_not_found') {
    [text, label, run] = [t('save.projectGone'), t('copies.title'), () => openPage('imageEditor')];
  } else if (errorCode === BOARD_DELETED && boardId) {
    const openBoard = () => {
      noteSavedLater(session.docId);
      openPage('board', { id: boardId, ...(canvasId && { canvas: canvasId }) });
    };
    [text, label, run] = [t('save.boardDeleted'), t('backToBoard'), openBoard];
  }
  return (
    <div className={styles.notice} role="alert">
      <span>{text}</span>
      <Button size="sm" onClick={run}>
        {label}
      </Button>
    </div>
  );
}
