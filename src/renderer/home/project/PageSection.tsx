import { Copy, FolderInput, Frame, PencilLine, Plus, SquareArrowOutUpRight, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PageRecord } from '../../../shared/channels/pages.ts';
import { CopyItemDialog, copyTargetsOf } from '../../documents/items/CopyItemDialog.tsx';
import type { LeaseHolder } from '../../documents/items/pageEditLeases.ts';
import { offeredRowActions, type RowActionId } from '../../documents/items/rowActions.ts';
import { placeOnBoard } from '../../documents/pages/card/noteCards.ts';
import { PageNameField } from '../../documents/pages/list/PageNameField.tsx';
import { copyPage, createPage, titleOf, trashPage } from '../../documents/pages/pageCommands.ts';
import { openPage } from '../../platform/pages/navigation.ts';
import { Button, ListState, type MenuAction, type MenuAnchor, type MenuGroup, PointMenu } from '../../ui/index.ts';
import { contextMenuHandlers, MoreButton } from '../../ui/rowControls.tsx';
import { PageCard, PageCards, SkeletonPageCards } from '../PageCard.tsx';
import { SectionHome, SectionNote } from '../SectionHome.tsx';
import { useBoardDocumentList, useLeaseHolders } from './useBoardDocumentList.ts';

/** The pages of a project, below its boards. */
export function PageSection({ boardId, canEdit }: { boardId: string; canEdit: boolean }) {
  const { t } = useTranslation(['pages', 'common']);
  const { status, rows, retry } = useBoardDocumentList(boardId);
  const holders = useLeaseHolders(rows);
  const [menu, setMenu] = useState<{ page: PageRecord; anchor: MenuAnchor } | null>(null);
  const [renaming, setRenaming] = useState<string | null>(null);
  const [copying, setCopying] = useState<PageRecord | null>(null);
  if (!canEdit && status !== 'failed' && rows.length === 0) return null;

  function groupsFor(page: PageRecord): MenuGroup[] {
    const offered = offeredRowActions({
      kind: 'document',
      canWrite: canEdit,
      canEditProject: canEdit,
      canDuplicate: true,
      canPlace: true,
      hasCopyTargets: copyTargetsOf(page).length > 0,
      removalRight: null,
    });
    const entry = (id: RowActionId, action: MenuAction) => offered.includes(id) && action;
    const open = () => openPage('pages', { id: boardId, page: page.id });
    return [
      { entries: [entry('open', { label: t('common:boardList.open'), icon: SquareArrowOutUpRight, run: open })] },
      {
        entries: [
          entry('rename', { label: t('rename'), icon: PencilLine, run: () => setRenaming(page.id) }),
          entry('duplicate', { label: t('copy.duplicate'), icon: Copy, run: () => void copyPage(page) }),
          entry('copyTo', { label: t('copy.toProject'), icon: FolderInput, run: () => setCopying(page) }),
          entry('place', { label: t('placeOnBoard'), icon: Frame, run: () => placeOnBoard(page, null) }),
        ],
      },
      {
        entries: [entry('remove', { label: t('remove'), icon: Trash2, danger: true, run: () => void trashPage(page) })],
      },
    ];
  }

  function writerOf(holder: LeaseHolder | undefined): string | undefined {
    const name = holder?.displayName ?? holder?.email;
    return holder && (name ? t('lease.lockedBy', { name }) : t('lease.lockedBySomebody'));
  }

  return (
    <SectionHome
      title={t('title')}
      action={
        canEdit && (
          <Button icon={Plus} onClick={() => void createPage(boardId)}>
            {t('create')}
          </Button>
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
              remark={writerOf(holders.get(page.id))}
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
