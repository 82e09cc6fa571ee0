/*
 * Shows the spreadsheets of one project as a section with a trash button and a create button, and
 * hands the rows to DocumentList. The rows and their loading status come from useSheetRows. The
 * lease holders are looked up for the same rows and become the remark on each card, while changes
 * go through the sheet commands. Someone who can't edit gets neither the buttons nor the menus.
 */
import { Plus, Table2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { SheetListEntry } from '../../../shared/channels/sheets.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { documentMenu, editorRemark } from '../../documents/items/rowMenu.ts';
import { TrashButton } from '../../documents/items/TrashButton.tsx';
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
import { Button } from '../../ui/index.ts';
import { SectionHome } from '../SectionHome.tsx';
import { DocumentList } from './DocumentList.tsx';
import { useLeaseHolders } from './useBoardDocumentList.ts';

/** Lists the spreadsheets of a project. */
export function SheetSection({ boardId, canEdit }: { boardId: ProjectId; canEdit: boolean }) {
  const { t } = useTranslation(['sheets', 'pages', 'common']);
  const { status, rows, retry } = useSheetRows(boardId);
  const holders = useLeaseHolders(rows, sheets.leases);
  // A reader sees no empty section: it stays hidden while there are no rows, also before the list
  // has loaded. A failed list is still shown, so that its message and the retry stay within reach.
  // This return must stay below the hooks, because React needs the same hooks in the same order at
  // every render.
  if (!canEdit && status !== 'failed' && rows.length === 0) return null;

  // Renaming and copying to another project need an answer from the user first. Their entries only
  // call `ask`, and the commands run in onRename and onCopy below.
  const menuOf = (sheet: SheetListEntry, ask: { name: () => void; project: () => void }) =>
    documentMenu(
      { boardId, canEdit },
      {
        open: () => openSheet(boardId, sheet.id),
        rename: ask.name,
        // Passes no target, unlike onCopy below, which hands over the chosen project.
        duplicate: () => void copySheet(sheet),
        copyTo: ask.project,
        place: () => sheetCards.placeOnBoard(sheet),
        remove: () => void trashSheet(sheet),
      },
    );

  return (
    <SectionHome
      title={t('title')}
      action={
        canEdit && (
          <>
            <TrashButton
              texts={{ title: t('trash.title'), empty: t('trash.empty'), failed: t('trash.failed') }}
              titleOf={titleOf}
              list={() => sheets.lists.listTrash(boardId)}
              restore={restoreSheet}
            />
            <Button icon={Plus} onClick={() => void createSheet(boardId)}>
              {t('create')}
            </Button>
          </>
        )
      }
    >
      <DocumentList
        boardId={boardId}
        rows={rows}
        status={status}
        onRetry={() => void retry()}
        texts={{
          failed: t('listFailed'),
          empty: t('emptyDetail'),
          menuOf: (name) => t('menuOf', { name }),
          newNameOf: (name) => t('newNameOf', { name }),
        }}
        titleOf={titleOf}
        cardOf={(sheet) => ({
          link: pageLink('sheets', { id: boardId, sheet: sheet.id }),
          icon: <Table2 size={18} strokeWidth={1.6} />,
          remark: editorRemark(holders.get(sheet.id)),
        })}
        menuOf={canEdit ? menuOf : undefined}
        onRename={(sheet, name) => void renameSheet(sheet.id, name)}
        onCopy={(sheet, target) => void copySheet(sheet, target)}
      />
    </SectionHome>
  );
}
