import { FileInput, Plus, Presentation, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { chooseFiles } from '../../../bridge/index.ts';
import { ActionMenu, addToast, Button, IconButton, ListState, SkeletonTiles } from '../../../ui/index.ts';
import { AiDrafts } from '../drafts/AiDrafts.tsx';
import { describeSlideError } from '../errorWords.ts';
import { ImportDialog } from '../import/ImportDialog.tsx';
import { SlideCard } from './SlideCard.tsx';
import { createSlides, deleteSlides, openSlides } from './slideCommands.ts';
import styles from './slides.module.css';
import { useSlideList } from './useSlideList.ts';

/** The slides of a project, and what AI programs have left for it. */
export function SlideSection({ boardId, canEdit }: { boardId: string; canEdit: boolean }) {
  const { t } = useTranslation('markup');
  const [loaded, reload] = useSlideList(boardId, 'current');
  const [files, setFiles] = useState<File[] | null>(null);
  const rows = loaded.status === 'ready' ? loaded.value : [];
  if (!canEdit && rows.length === 0 && loaded.status !== 'failed') return null;
  const create = () =>
    void createSlides(boardId).catch((error: unknown) => {
      addToast({ type: 'error', title: t('documents.createFailed'), message: describeSlideError(error) });
    });
  const choose = () => void chooseFiles('application/pdf,image/*').then((chosen) => chosen.length && setFiles(chosen));
  const ways = () => [
    {
      entries: [
        { label: t('documents.blank'), icon: Presentation, run: create },
        { label: t('documents.fromFile'), icon: FileInput, run: choose },
      ],
    },
  ];
  return (
    <section className={styles.section} aria-label={t('title')}>
      <header>
        <h2>{t('title')}</h2>
        {canEdit && (
          <ActionMenu groups={ways}>
            <Button icon={Plus}>{t('documents.new')}</Button>
          </ActionMenu>
        )}
      </header>
      <ListState
        status={loaded.status}
        failure={t('documents.listFailed')}
        onRetry={() => void reload()}
        skeleton={<SkeletonTiles count={2} />}
        isEmpty={rows.length === 0}
        empty={<p className={styles.note}>{t('documents.emptyDetail')}</p>}
      >
        <ul className={styles.cards}>
          {rows.map((row) => (
            <SlideCard key={row.id} row={row} onOpen={() => openSlides(boardId, row.id)}>
              {canEdit && (
                <span className={styles.remove}>
                  <IconButton
                    icon={Trash2}
                    size="sm"
                    label={t('documents.remove')}
                    onClick={() => void deleteSlides(boardId, row).then((isGone) => (isGone ? reload() : undefined))}
                  />
                </span>
              )}
            </SlideCard>
          ))}
        </ul>
      </ListState>
      {canEdit && <AiDrafts boardId={boardId} />}
      {files && (
        <ImportDialog
          files={files}
          boardId={boardId}
          session={null}
          onClose={() => setFiles(null)}
          onDone={(id) => openSlides(boardId, id)}
        />
      )}
    </section>
  );
}
