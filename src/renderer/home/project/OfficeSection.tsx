import { Download, FilePlus2, FileText, Plus } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { OfficeFileRow } from '../../../shared/channels/officeFiles.ts';
import { CopyItemDialog } from '../../documents/items/CopyItemDialog.tsx';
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
import { downloadOfficeFile, finishOfficeFile, openFiles, openOfficeFile } from '../../documents/office/openFiles.ts';
import { InlineName } from '../../ui/InlineName.tsx';
import { ActionMenu, Button, ListState, type MenuAnchor, type MenuGroup, PointMenu } from '../../ui/index.ts';
import { contextMenuHandlers, MoreButton } from '../../ui/rowControls.tsx';
import { DocumentCard, PageCards, SkeletonPageCards } from '../PageCard.tsx';
import { SectionHome, SectionNote } from '../SectionHome.tsx';

/** The Word, Hangul, Excel and PowerPoint files of a project. */
export function OfficeSection({ boardId, canEdit }: { boardId: string; canEdit: boolean }) {
  const { t } = useTranslation(['officeFiles', 'pages', 'common']);
  const { status, rows, retry } = useOfficeList(boardId);
  useFreshOfficeRows(boardId);
  const opened = useStore(openFiles, ({ files }) => files);
  const [menu, setMenu] = useState<{ row: OfficeFileRow; anchor: MenuAnchor } | null>(null);
  const [renaming, setRenaming] = useState<string | null>(null);
  const [copying, setCopying] = useState<OfficeFileRow | null>(null);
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

  function groupsFor(row: OfficeFileRow): MenuGroup[] {
    const [first, ...others] = documentMenu(
      { boardId, canEdit },
      {
        open: () => open(row),
        rename: () => setRenaming(row.id),
        duplicate: () => void copyOfficeFile(boardId, row),
        copyTo: () => setCopying(row),
        place: () => officeCards.placeOnBoard({ ...row, boardId }),
        remove: () => void removeOfficeFile(boardId, row),
      },
    );
    const download = { label: t('download'), icon: Download, run: () => void downloadOfficeFile(row.id) };
    return [{ entries: [...(first?.entries ?? []), download] }, ...others];
  }

  function remarkOf({ id, kind }: OfficeFileRow): string {
    const file = opened[id];
    const step = file && t(`steps.${file.readOnly && file.step === 'open' ? 'reading' : file.step}`);
    return [t(`kinds.${kind}`), step].filter(Boolean).join(' · ');
  }

  function nameFieldOf(row: OfficeFileRow) {
    const onDone = (name: string | null) => {
      setRenaming(null);
      if (name && name !== row.title) void renameOfficeFile(boardId, row.id, name);
    };
    return (
      renaming === row.id && <InlineName name={row.title} label={t('newNameOf', { name: row.title })} onDone={onDone} />
    );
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
      <ListState
        status={status}
        failure={t('listFailed')}
        onRetry={() => void retry()}
        skeleton={<SkeletonPageCards />}
        isEmpty={rows.length === 0}
        empty={<SectionNote>{t('empty')}</SectionNote>}
      >
        <PageCards>
          {rows.map((row) => (
            <DocumentCard
              key={row.id}
              title={row.title}
              onOpen={() => open(row)}
              icon={<OfficeIcon kind={row.kind} />}
              updatedAt={row.updatedAt}
              remark={remarkOf(row)}
              nameField={nameFieldOf(row)}
              data-menu={menu?.row.id === row.id || undefined}
              {...contextMenuHandlers((anchor) => setMenu({ row, anchor }))}
            >
              {opened[row.id]?.editing === 'button' && (
                <Button size="sm" onClick={() => void finishOfficeFile(row.id)}>
                  {t('finish')}
                </Button>
              )}
              <MoreButton
                label={t('menuOf', { name: row.title })}
                isOpen={menu?.row.id === row.id}
                onOpen={(anchor) => setMenu({ row, anchor })}
                onClose={() => setMenu(null)}
              />
            </DocumentCard>
          ))}
        </PageCards>
      </ListState>
      <PointMenu
        anchor={menu?.anchor ?? null}
        groups={() => (menu ? groupsFor(menu.row) : [])}
        onClose={() => setMenu(null)}
      />
      {copying && (
        <CopyItemDialog
          boardId={boardId}
          onChoose={(target) => void copyOfficeFile(boardId, copying, target)}
          onClose={() => setCopying(null)}
        />
      )}
    </SectionHome>
  );
}
