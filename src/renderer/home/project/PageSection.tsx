/*
 * Shows a project's pages as cards with their current editors, and lets people who may edit
 * create, import, restore, rename, copy and remove them. Rows come from useBoardDocumentList and
 * the editors from useLeaseHolders, which is given those rows. The menu, the name field and the
 * copy dialog each have their own state: a menu entry either runs a command at once or sets one of
 * the other two. The component never edits the rows, so changes show when the list hook returns
 * new ones.
 */
import { FileInput, Plus } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PageRecord } from '../../../shared/channels/pages.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { CopyItemDialog } from '../../documents/items/CopyItemDialog.tsx';
import { openPageWindow } from '../../documents/items/documentWindows.ts';
import { documentMenu, editorRemark } from '../../documents/items/rowMenu.ts';
import { TrashButton } from '../../documents/items/TrashButton.tsx';
import { placeOnBoard } from '../../documents/pages/card/noteCards.ts';
import { choosePageFiles } from '../../documents/pages/import/importPages.ts';
import { PageNameField } from '../../documents/pages/list/PageNameField.tsx';
import { copyPage, createPage, restorePage, titleOf, trashPage } from '../../documents/pages/pageCommands.ts';
import { pages } from '../../documents/pages/state/index.ts';
import { openPage } from '../../platform/pages/navigation.ts';
import { Button, ListState, type MenuAnchor, PointMenu } from '../../ui/index.ts';
import { contextMenuHandlers, MoreButton } from '../../ui/rowControls.tsx';
import { PageCard, PageCards, SkeletonPageCards } from '../PageCard.tsx';
import { SectionHome, SectionNote } from '../SectionHome.tsx';
import { useBoardDocumentList, useLeaseHolders } from './useBoardDocumentList.ts';

/** Lists the pages of a project. */
export function PageSection({ boardId, canEdit }: { boardId: ProjectId; canEdit: boolean }) {
  const { t } = useTranslation(['pages', 'common']);
  const { status, rows, retry } = useBoardDocumentList(boardId);
  // Holders are looked up by page id, and a page without one passes undefined to editorRemark.
  const holders = useLeaseHolders(rows);
  // Keeps the page record itself, so the entries of an open menu act on the page as it was when
  // the menu opened. The cards compare ids, so the mark of the open card survives a reload of the
  // rows.
  const [menu, setMenu] = useState<{ page: PageRecord; anchor: MenuAnchor } | null>(null);
  // Only the id is needed, as the name field is drawn inside the matching card. PageNameField gets
  // the page and only reports when it is done, so no rename command is called here.
  const [renaming, setRenaming] = useState<string | null>(null);
  // The page waiting for a target. The dialog takes its project from this record, and the choice
  // is passed to copyPage together with it.
  const [copying, setCopying] = useState<PageRecord | null>(null);
  // Stands after all hooks, because React needs the same hooks in the same order on each render.
  // An empty list is hidden from readers, but a failed one stays so that they can retry.
  if (!canEdit && status !== 'failed' && rows.length === 0) return null;

  // Called when PointMenu asks for its groups, not for each card. documentMenu receives canEdit
  // along with the actions, so all of them can be listed here without a check.
  const groupsFor = (page: PageRecord) =>
    documentMenu(
      { boardId, canEdit },
      {
        // Opens the page inside the app, while openWindow below goes through openPageWindow and
        // needs the whole record.
        open: () => openPage('pages', { id: boardId, page: page.id }),
        openWindow: () => void openPageWindow(boardId, page),
        rename: () => setRenaming(page.id),
        // Copying without a target makes the duplicate. The dialog calls the same command with the
        // chosen target.
        duplicate: () => void copyPage(page),
        // Only opens the dialog; nothing is copied until a target is chosen there.
        copyTo: () => setCopying(page),
        place: () => placeOnBoard(page, null),
        remove: () => void trashPage(page),
      },
    );

  // Without canEdit the section has no actions, and its cards get neither context menu handlers
  // nor a more button. Readers can therefore never set the menu state, and PointMenu keeps its
  // null anchor.
  return (
    <SectionHome
      title={t('title')}
      action={
        canEdit && (
          <>
            <TrashButton
              texts={{ title: t('trash.title'), empty: t('trash.empty'), failed: t('trash.failed') }}
              titleOf={titleOf}
              list={() => pages.lists.listTrash(boardId)}
              restore={restorePage}
            />
            <Button icon={FileInput} onClick={() => void choosePageFiles(boardId)}>
              {t('import.choose')}
            </Button>
            <Button icon={Plus} onClick={() => void createPage(boardId)}>
              {t('create')}
            </Button>
          </>
        )
      }
    >
      <ListState
        status={status}
        failure={t('listFailed')}
        onRetry={() => void retry()}
        skeleton={<SkeletonPageCards />}
        isEmpty={rows.length === 0}
        empty={<SectionNote>{t('emptyDetail')}</SectionNote>}
      >
        <PageCards>
          {rows.map((page) => (
            <PageCard
              key={page.id}
              page={page}
              remark={editorRemark(holders.get(page.id))}
              nameField={renaming === page.id && <PageNameField page={page} onDone={() => setRenaming(null)} />}
              data-menu={menu?.page.id === page.id || undefined}
              {...(canEdit && contextMenuHandlers((anchor) => setMenu({ page, anchor })))}
            >
              {canEdit && (
                <MoreButton
                  label={t('menuOf', { name: titleOf(page) })}
                  isOpen={menu?.page.id === page.id}
                  onOpen={(anchor) => setMenu({ page, anchor })}
                  onClose={() => setMenu(null)}
                />
              )}
            </PageCard>
          ))}
        </PageCards>
      </ListState>
      <PointMenu
        anchor={menu?.anchor ?? null}
        groups={() => (menu ? groupsFor(menu.page) : [])}
        onClose={() => setMenu(null)}
      />
      {copying && (
        <CopyItemDialog
          boardId={copying.boardId}
          onChoose={(target) => void copyPage(copying, target)}
          onClose={() => setCopying(null)}
        />
      )}
    </SectionHome>
  );
}
