import {
  ArrowDown,
  ArrowUp,
  Copy,
  FileInput,
  FileText,
  FolderInput,
  Frame,
  PencilLine,
  Plus,
  Trash2,
} from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { PageRecord } from '../../../../shared/channels/pages.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import { pageLink } from '../../../platform/pages/navigation.ts';
import { isHomeProject } from '../../../project/access/homeProject.ts';
import {
  Button,
  IconButton,
  ListState,
  type MenuAnchor,
  type MenuGroup,
  Message,
  PointMenu,
} from '../../../ui/index.ts';
import { contextMenuHandlers, MoreButton } from '../../../ui/rowControls.tsx';
import { CopyItemDialog, copyTargetsOf } from '../../items/CopyItemDialog.tsx';
import { placeOnBoard } from '../card/noteCards.ts';
import { choosePageFiles } from '../import/importPages.ts';
import { copyPage, createPage, movePage, titleOf, trashPage } from '../pageCommands.ts';
import { pages } from '../state/index.ts';
import styles from './PageList.module.css';
import { PageNameField } from './PageNameField.tsx';
import { PageTrash } from './PageTrash.tsx';

export interface PageListProps {
  boardId: ProjectId;
  selectedId: string | null;
  canEdit: boolean;
  /** The board from which the user came, for the back button. */
  canvas: string | null;
}

export function PageList({ boardId, selectedId, canEdit, canvas }: PageListProps) {
  const { t } = useTranslation('pages');
  const list = useStore(pages.store, ({ pagesByBoard }) => memberOf(pagesByBoard, boardId));
  const { loading, error } = useStore(pages.store);
  const [menu, setMenu] = useState<{ pageId: string; anchor: MenuAnchor } | null>(null);
  const [renaming, setRenaming] = useState<string | null>(null);
  const [copying, setCopying] = useState<PageRecord | null>(null);
  const listElement = useRef<HTMLUListElement>(null);
  const isLoaded = list !== undefined;
  // biome-ignore lint/correctness/useExhaustiveDependencies: scroll only when a page is opened, not when the list changes
  useEffect(() => {
    listElement.current?.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest' });
  }, [selectedId, isLoaded]);
  const shown = list ?? [];
  // Saving replaces the page objects while the menu is open.
  const menuPage = shown.find(({ id }) => id === menu?.pageId);

  function groupsFor(page: PageRecord): MenuGroup[] {
    const place = shown.indexOf(page);
    return [
      {
        entries: [
          { label: t('rename'), icon: PencilLine, run: () => setRenaming(page.id) },
          { label: t('copy.duplicate'), icon: Copy, run: () => void copyPage(page, null, canvas) },
          copyTargetsOf(page).length > 0 && {
            label: t('copy.toProject'),
            icon: FolderInput,
            run: () => setCopying(page),
          },
          // Pages without a project are in a hidden one. Nobody would find what is added to its board.
          !isHomeProject(boardId) && {
            label: t('placeOnBoard'),
            icon: Frame,
            run: () => placeOnBoard(page, canvas),
          },
          place > 0 && { label: t('moveUp'), icon: ArrowUp, run: () => void movePage(page, -1) },
          place < shown.length - 1 && { label: t('moveDown'), icon: ArrowDown, run: () => void movePage(page, 1) },
        ],
      },
      { entries: [{ label: t('remove'), icon: Trash2, danger: true, run: () => void trashPage(page) }] },
    ];
  }

  const create = () => void createPage(boardId, canvas);
  return (
    <>
      <header className={styles.header}>
        <h2>{t('title')}</h2>
        {canEdit && (
          <span>
            <IconButton
              icon={FileInput}
              size="sm"
              label={t('import.choose')}
              onClick={() => void choosePageFiles(boardId, canvas)}
            />
            <IconButton icon={Plus} size="sm" label={t('create')} onClick={create} />
          </span>
        )}
      </header>
      <div className={styles.scroll}>
        <ListState
          status={list ? 'ready' : error && !loading ? 'failed' : 'loading'}
          failure={t('listFailed')}
          onRetry={() => void pages.lists.loadPages(boardId)}
          isEmpty={shown.length === 0}
          empty={
            <Message title={t('empty')} detail={t('emptyDetail')}>
              {canEdit && (
                <Button icon={Plus} onClick={create}>
                  {t('create')}
                </Button>
              )}
            </Message>
          }
        >
          <ul ref={listElement} className={styles.list} aria-label={t('listLabel')}>
            {shown.map((page) => (
              <li
                key={page.id}
                className={styles.row}
                data-menu={menu?.pageId === page.id || undefined}
                {...(canEdit && contextMenuHandlers((anchor) => setMenu({ pageId: page.id, anchor })))}
              >
                {renaming === page.id ? (
                  <PageNameField page={page} onDone={() => setRenaming(null)} />
                ) : (
                  <a
                    href={pageLink('pages', { id: boardId, page: page.id, ...(canvas && { canvas }) })}
                    aria-current={page.id === selectedId ? 'page' : undefined}
                    draggable={false}
                  >
                    <span className={styles.icon}>
                      {page.icon ?? <FileText size={16} strokeWidth={1.6} aria-hidden />}
                    </span>
                    <span className={styles.name} title={titleOf(page)}>
                      {titleOf(page)}
                    </span>
                  </a>
                )}
                {canEdit && renaming !== page.id && (
                  <MoreButton
                    label={t('menuOf', { name: titleOf(page) })}
                    isOpen={menu?.pageId === page.id}
                    onOpen={(anchor) => setMenu({ pageId: page.id, anchor })}
                    onClose={() => setMenu(null)}
                  />
                )}
              </li>
            ))}
          </ul>
        </ListState>
      </div>
      {canEdit && <PageTrash key={boardId} boardId={boardId} />}
      {copying && (
        <CopyItemDialog
          boardId={copying.boardId}
          onChoose={(target) => void copyPage(copying, target)}
          onClose={() => setCopying(null)}
        />
      )}
      <PointMenu
        anchor={menuPage ? (menu?.anchor ?? null) : null}
        groups={() => (menuPage ? groupsFor(menuPage) : [])}
        onClose={() => setMenu(null)}
      />
    </>
  );
}
