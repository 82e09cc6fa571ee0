import { Download, FilePlus2, FileText, Plus } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { OfficeFileRow } from '../../../shared/channels/officeFiles.ts';
import { documentMenu } from '../../documents/items/rowMenu.ts';
import { officeCards } from '../../documents/office/board/officeCards.ts';
import { useOfficeList } from '../../documents/office/list/useOfficeList.ts';
import { OfficeIcon } from '../../documents/office/OfficeIcon.tsx';
import {
  chooseOfficeFiles,
  copyOfficeFile,
  createOfficeFile,
  removeOfficeFile,
  renameOfficeFile,
} from '../../documents/office/officeCommands.ts';
import { useFreshOfficeRows } from '../../documents/office/officeRows.ts';
import {
  downloadOfficeFile,
  finishOfficeFile,
  openFiles,
  openOfficeFile,
  shownStepOf,
} from '../../documents/office/openFiles.ts';
import { ActionMenu, Button, type MenuGroup } from '../../ui/index.ts';
import { SectionHome } from '../SectionHome.tsx';
import { DocumentList } from './DocumentList.tsx';

/** The Word, Hangul, Excel and PowerPoint files of a project. */
export function OfficeSection({ boardId, canEdit }: { boardId: string; canEdit: boolean }) {
  const { t } = useTranslation(['officeFiles', 'pages', 'common']);
  const { status, rows, retry } = useOfficeList(boardId);
  useFreshOfficeRows(boardId);
  const opened = useStore(openFiles, ({ files }) => files);
  if (!canEdit && status !== 'failed' && rows.length === 0) return null;

  const open = (row: Pick<OfficeFileRow, 'id' | 'title'>) => void openOfficeFile({ ...row, boardId });
  const create = (kind: 'docx' | 'hwpx') => void createOfficeFile(boardId, kind).then((file) => file && open(file));
  const ways = () => [
    {
      entries: [
        { label: t('addFromComputer'), icon: FilePlus2, run: () => void chooseOfficeFiles(boardId) },
        { label: t('newWord'), icon: FileText, run: () => create('docx') },
        { label: t('newHangul'), icon: FileText, run: () => create('hwpx') },
      ],
    },
  ];

  function cardOf(row: OfficeFileRow) {
    const file = opened[row.id];
    const finish = () => void finishOfficeFile(row.id);
    return {
      onOpen: () => open(row),
      icon: <OfficeIcon kind={row.kind} />,
      remark: [t(`kinds.${row.kind}`), file && t(`steps.${shownStepOf(file)}`)].filter(Boolean).join(' · '),
      children: file?.editing === 'button' && (
        <Button size="sm" onClick={finish}>
          {t('finish')}
        </Button>
      ),
    };
  }

  function menuOf(row: OfficeFileRow, ask: { name: () => void; project: () => void }): MenuGroup[] {
    const [first, ...others] = documentMenu(
      { boardId, canEdit },
      {
        open: () => open(row),
        rename: ask.name,
        duplicate: () => void copyOfficeFile(boardId, row),
        copyTo: ask.project,
        place: () => officeCards.placeOnBoard({ ...row, boardId }),
        remove: () => void removeOfficeFile(boardId, row),
      },
    );
    const download = { label: t('download'), icon: Download, run: () => void downloadOfficeFile(row.id) };
    return [{ entries: [...(first?.entries ?? []), download] }, ...others];
  }

  return (
    <SectionHome
      title={t('title')}
      action={
        canEdit && (
          <ActionMenu groups={ways}>
            <Button icon={Plus}>{t('add')}</Button>
          </ActionMenu>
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
          empty: t('empty'),
          menuOf: (name) => t('menuOf', { name }),
          newNameOf: (name) => t('newNameOf', { name }),
        }}
        titleOf={({ title }) => title}
        cardOf={cardOf}
        menuOf={menuOf}
        onRename={(row, name) => void renameOfficeFile(boardId, row.id, name)}
        onCopy={(row, target) => void copyOfficeFile(boardId, row, target)}
      />
    </SectionHome>
  );
}
