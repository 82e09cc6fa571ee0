import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { DrawingDocumentSummaryRow } from '../../../../shared/drawing/drawingDocument.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { Dialog, ListState, Message, SegmentedControl, SkeletonTiles } from '../../../ui/index.ts';
import { drawingSpaceOf } from '../session/drawingCalls.ts';
import { SlideCard } from './SlideCard.tsx';
import styles from './slides.module.css';
import { useSlideList } from './useSlideList.ts';

type View = 'current' | 'all';
type OnOpen = (id: string, row: DrawingDocumentSummaryRow) => void;

export function OpenSlidesDialog({
  boardId,
  title,
  actions,
  onOpen,
  onClose,
}: {
  boardId: ProjectId;
  title?: string;
  actions?: ReactNode;
  onOpen: OnOpen;
  onClose: () => void;
}) {
  const { t } = useTranslation('markup');
  const [view, setView] = useState<View>('current');
  const isTeam = drawingSpaceOf(boardId).kind === 'team';
  return (
    <Dialog open onClose={onClose} title={title ?? t('documents.open')} actions={actions} width={720}>
      {!isTeam && (
        <SegmentedControl
          className={styles.views ?? ''}
          aria-label={t('documents.boardView')}
          value={view}
          data={[
            { value: 'current', label: t('documents.thisBoard') },
            { value: 'all', label: t('documents.allBoards') },
          ]}
          onChange={(next) => setView(next as View)}
        />
      )}
      <Choices key={view} boardId={boardId} view={view} onOpen={onOpen} />
    </Dialog>
  );
}

function Choices({ boardId, view, onOpen }: { boardId: ProjectId; view: View; onOpen: OnOpen }) {
  const { t } = useTranslation('markup');
  const [loaded, reload] = useSlideList(boardId, view);
  const rows = loaded.status === 'ready' ? loaded.value : [];
  return (
    <ListState
      status={loaded.status}
      failure={t('documents.listFailed')}
      onRetry={() => void reload()}
      skeleton={<SkeletonTiles count={3} />}
      isEmpty={rows.length === 0}
      empty={<Message title={t('documents.empty')} />}
    >
      <ul className={`${styles.cards} ${styles.choices}`}>
        {rows.map((row) => (
          <SlideCard key={row.id} row={row} boardId={boardId} onOpen={() => onOpen(row.id, row)} />
        ))}
      </ul>
    </ListState>
  );
}
