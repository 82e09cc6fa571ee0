import { FileInput, FileText, Plus, Presentation } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TrashedItem } from '../../../../shared/channels/itemTrash.ts';
import { DECK_FILES } from '../../../../shared/files/slideSources.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { chooseFiles } from '../../../bridge/index.ts';
import { InlineName } from '../../../ui/InlineName.tsx';
import { ActionMenu, addToast, Button, ListState, SegmentedControl, SkeletonTiles } from '../../../ui/index.ts';
import { contextMenuHandlers, MoreButton } from '../../../ui/rowControls.tsx';
import { TrashButton } from '../../items/TrashButton.tsx';
import { DeckDialog } from '../deck/DeckDialog.tsx';
import { isDeck } from '../deck/isDeck.ts';
import { AiDrafts } from '../drafts/AiDrafts.tsx';
import { describeSlideError } from '../errorTexts.ts';
import { DocumentPicker } from '../import/DocumentPicker.tsx';
import { ImportDialog } from '../import/ImportDialog.tsx';
import { readDroppedSources } from '../import/sourceFiles.ts';
import { type SlideKind, slideKindFilterChips } from './kindChips.ts';
import { SlideCard } from './SlideCard.tsx';
import { createSlides, listDeletedSlides, openSlides, restoreSlides } from './slideCommands.ts';
import styles from './slides.module.css';
import { useSlideList } from './useSlideList.ts';
import { useSlideMenu } from './useSlideMenu.tsx';

const CHIP_LABELS = { all: 'chipAll', tarvex: 'chipTarvex', pptx: 'chipPptx' } as const;

export interface SlideSectionProps {
  boardId: ProjectId;
  canEdit: boolean;
  /** The PowerPoint files of the project, shown below its slides. The list can create slides from one of them. */
  presentations?: { count: number; list: (makeSlides: (presentation: File) => void) => ReactNode };
}

/** The slides of a project, and the drafts that AI programs have created for it. */
export function SlideSection({ boardId, canEdit, presentations }: SlideSectionProps) {
  const { t } = useTranslation(['markup', 'slideCards', 'common']);
  const [loaded, reload] = useSlideList(boardId, 'current');
  const [files, setFiles] = useState<File[] | null>(null);
  const [decks, setDecks] = useState<File[] | null>(null);
  const [isPicking, setPicking] = useState(false);
  const [chosenKind, setKind] = useState<SlideKind>('all');
  const menu = useSlideMenu(boardId, canEdit, reload);
  const rows = loaded.status === 'ready' ? loaded.value : [];
  const fileCount = presentations?.count ?? 0;
  const chips = slideKindFilterChips({ slides: rows.length, presentations: fileCount });
  // If the last PowerPoint file was deleted, the filter for such files no longer exists.
  const kind = chips.length > 0 ? chosenKind : 'all';
  if (!canEdit && rows.length + fileCount === 0 && loaded.status !== 'failed') return null;
  const create = () =>
    void createSlides(boardId).catch((error: unknown) => {
      addToast({ type: 'error', title: t('documents.createFailed'), message: describeSlideError(error) });
    });
  const choose = () => void chooseFiles('application/pdf,image/*').then((chosen) => chosen.length && setFiles(chosen));
  const chooseDecks = () => void chooseFiles(DECK_FILES).then((chosen) => chosen.length && setDecks(chosen));
  const takeFiles = (given: readonly File[]) => {
    const [presentations, others] = [given.filter(isDeck), given.filter((file) => !isDeck(file))];
    if (presentations.length) setDecks(presentations);
    if (others.length) setFiles(others);
  };
  const restore = async (item: TrashedItem) => {
    try {
      await restoreSlides(item);
      addToast({ type: 'success', message: t('slideCards:trash.restored') });
      void reload();
    } catch (error) {
      const message = describeSlideError(error);
      addToast({ type: 'error', title: t('slideCards:trash.restoreFailed'), message });
    }
  };
  const ways = () => [
    {
      entries: [
        { label: t('documents.blank'), icon: Presentation, run: create },
        { label: t('documents.fromFile'), icon: FileInput, run: choose },
        { label: t('slideCards:fromDeck'), icon: FileInput, run: chooseDecks },
        { label: t('documentPicker.open'), icon: FileText, run: () => setPicking(true) },
      ],
    },
  ];
  return (
    <section
      className={styles.section}
      aria-label={t('title')}
      onDrop={(event) => canEdit && takeFiles(readDroppedSources(event))}
    >
      <header>
        <h2>{t('title')}</h2>
        {canEdit && (
          <>
            <TrashButton
              texts={{
                title: t('slideCards:trash.title'),
                empty: t('slideCards:trash.empty'),
                failed: t('slideCards:trash.failed'),
              }}
              titleOf={({ title }) => title || t('untitled')}
              list={() => listDeletedSlides(boardId)}
              restore={restore}
            />
            <ActionMenu groups={ways}>
              <Button icon={Plus}>{t('slideCards:create')}</Button>
            </ActionMenu>
          </>
        )}
      </header>
      {chips.length > 0 && (
        <SegmentedControl
          className={styles.views ?? ''}
          aria-label={t('common:projectScreen.slidesHome.chips')}
          value={kind}
          data={chips.map((value) => ({ value, label: t(`common:projectScreen.slidesHome.${CHIP_LABELS[value]}`) }))}
          onChange={(next) => setKind(next as SlideKind)}
        />
      )}
      <ListState
        status={loaded.status}
        failure={t('documents.listFailed')}
        onRetry={() => void reload()}
        skeleton={<SkeletonTiles count={2} />}
        isEmpty={rows.length === 0 && fileCount === 0}
        empty={<p className={styles.note}>{t('documents.emptyDetail')}</p>}
      >
        <ul className={styles.cards} hidden={kind === 'pptx' || rows.length === 0}>
          {rows.map((row) => (
            <SlideCard
              key={row.id}
              row={row}
              boardId={boardId}
              onOpen={() => openSlides(boardId, row.id)}
              nameField={
                menu.renaming === row.id && (
                  <InlineName
                    name={row.title}
                    label={t('slideCards:newNameOf', { name: row.title })}
                    onDone={(name) => void menu.rename(row, name)}
                  />
                )
              }
              {...contextMenuHandlers((anchor) => menu.show(row, anchor))}
            >
              <span className={styles.remove}>
                <MoreButton
                  label={t('documents.menuOf', { name: row.title })}
                  isOpen={menu.openFor === row.id}
                  onOpen={(anchor) => menu.show(row, anchor)}
                  onClose={menu.hide}
                />
              </span>
            </SlideCard>
          ))}
        </ul>
      </ListState>
      {fileCount > 0 && kind !== 'tarvex' && (
        <div className={styles.files}>{presentations?.list((file) => setDecks([file]))}</div>
      )}
      {menu.elements}
      {isPicking && (
        <DocumentPicker boardId={boardId} onChoose={(file) => takeFiles([file])} onClose={() => setPicking(false)} />
      )}
      {decks && (
        <DeckDialog
          files={decks}
          boardId={boardId}
          onMade={() => void reload()}
          // Other dropped files are imported afterwards, on this page.
          {...(!files && { onOpen: (id) => openSlides(boardId, id) })}
          onClose={() => setDecks(null)}
        />
      )}
      {canEdit && <AiDrafts boardId={boardId} />}
      {files && !decks && (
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
