import { Plus, Table2, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { SheetListEntry } from '../../../shared/channels/sheets.ts';
import { CopyItemDialog } from '../../documents/items/CopyItemDialog.tsx';
import { documentMenu, editorRemark } from '../../documents/items/rowMenu.ts';
import { TrashDialog } from '../../documents/items/TrashDialog.tsx';
import { sheetCards } from '../../documents/sheets/card/sheetCards.ts';
import { useSheetRows } from '../../documents/sheets/list/useSheetRows.ts';
import {
  copySheet,
  createSheet,
  openSheet,
  renameSheet,
  restoreSheet,
  titleOf,
  trashSheet,
} from '../../documents/sheets/sheetCommands.ts';
import { sheets } from '../../documents/sheets/state/index.ts';
import { pageLink } from '../../platform/pages/navigation.ts';
import { InlineName } from '../../ui/InlineName.tsx';
import { Button, IconButton, ListState, type MenuAnchor, PointMenu } from '../../ui/index.ts';
import { contextMenuHandlers, MoreButton } from '../../ui/rowControls.tsx';
import { DocumentCard, PageCards, SkeletonPageCards } from '../PageCard.tsx';
import { SectionHome, SectionNote } from '../SectionHome.tsx';
import { useLeaseHolders } from './useBoardDocumentList.ts';

/** The spreadsheets of a project. */
export function SheetSection({ boardId, canEdit }: { boardId: string; canEdit: boolean }) {
  const { t } = useTranslation(['sheets', 'pages', 'common']);
  const { status, rows, retry } = useSheetRows(boardId);
  const holders = useLeaseHolders(rows, sheets.leases);
  const [menu, setMenu] = useState<{ sheet: SheetListEntry; anchor: MenuAnchor } | null>(null);
  const [renaming, setRenaming] = useState<string | null>(null);
  const [copying, setCopying] = useState<SheetListEntry | null>(null);
  const [isTrashOpen, setTrashOpen] = useState(false);
  if (!canEdit && status !== 'failed' && rows.length === 0) return null;

  const groupsFor = (sheet: SheetListEntry) =>
    documentMenu(
      { boardId, canEdit },
      {
        open: () => openSheet(boardId, sheet.id),
        rename: () => setRenaming(sheet.id),
        duplicate: () => void copySheet(sheet),
        copyTo: () => setCopying(sheet),
        place: () => sheetCards.placeOnBoard(sheet),
        remove: () => void trashSheet(sheet),
      },
    );
  const nameField = (sheet: SheetListEntry) => {
    const title = titleOf(sheet);
    return (
      <InlineName
        name={title}
        maxLength={200}
        label={t('newNameOf', { name: title })}
        onDone={(name) => {
          setRenaming(null);
          if (name && name !== title) void renameSheet(sheet.id, name);
        }}
      />
    );
  };

  return (
    <SectionHome
      title={t('title')}
      action={
        canEdit && (
          <>
            <IconButton icon={Trash2} label={t('trash.title')} onClick={() => setTrashOpen(true)} />
            <Button icon={Plus} onClick={() => void createSheet(boardId)}>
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
          {rows.map((sheet) => (
            <DocumentCard
              key={sheet.id}
              title={titleOf(sheet)}
              link={pageLink('sheets', { id: boardId, sheet: sheet.id })}
              icon={<Table2 size={18} strokeWidth={1.6} />}
              updatedAt={sheet.updatedAt}
              remark={editorRemark(holders.get(sheet.id))}
              nameField={renaming === sheet.id && nameField(sheet)}
              data-menu={menu?.sheet.id === sheet.id || undefined}
              {...(canEdit && contextMenuHandlers((anchor) => setMenu({ sheet, anchor })))}
            >
              {canEdit && (
                <MoreButton
                  label={t('menuOf', { name: titleOf(sheet) })}
                  isOpen={menu?.sheet.id === sheet.id}
                  onOpen={(anchor) => setMenu({ sheet, anchor })}
                  onClose={() => setMenu(null)}
                />
              )}
            </DocumentCard>
          ))}
        </PageCards>
      </ListState>
      <PointMenu
        anchor={menu?.anchor ?? null}
        groups={() => (menu ? groupsFor(menu.sheet) : [])}
        onClose={() => setMenu(null)}
      />
      {copying && (
        <CopyItemDialog
          boardId={boardId}
          onChoose={(target) => void copySheet(copying, target)}
          onClose={() => setCopying(null)}
        />
      )}
      {isTrashOpen && (
        <TrashDialog
          texts={{ title: t('trash.title'), empty: t('trash.empty'), failed: t('trash.failed') }}
          titleOf={titleOf}
          list={() => sheets.lists.listTrash(boardId)}
          restore={restoreSheet}
          onClose={() => setTrashOpen(false)}
        />
      )}
    </SectionHome>
  );
}
