/*
 * Fills DocumentList with office files: it supplies the cards, the menu and the commands, and
 * leaves the menu, rename and copy states to that component. Rows come from the caller, while the
 * openFiles store tells which of them are open and how far they are, so a card's remark and finish
 * button change without reloading the rows. The menu starts from the entries shared by all
 * documents and adds those that fit the file's kind and the user's rights.
 */
import { Download, FileInput, Presentation } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { OfficeFileRow } from '../../../shared/channels/officeFiles.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { documentMenu } from '../../documents/items/rowMenu.ts';
import { officeCards } from '../../documents/office/board/officeCards.ts';
import type { useOfficeList } from '../../documents/office/list/useOfficeList.ts';
import { OfficeIcon } from '../../documents/office/OfficeIcon.tsx';
import { removeOfficeFile, renameOfficeFile } from '../../documents/office/officeCommands.ts';
import {
  copyOfficeFile,
  downloadOfficeFile,
  finishOfficeFile,
  openFiles,
  openOfficeFile,
  readPresentation,
  shownStepOf,
} from '../../documents/office/openFiles.ts';
import { importOfficeFile } from '../../documents/pages/import/importPages.ts';
import { Button, type MenuGroup } from '../../ui/index.ts';
import { SectionNote } from '../SectionHome.tsx';
import { DocumentList } from './DocumentList.tsx';

export interface OfficeFileListProps {
  boardId: ProjectId;
  canEdit: boolean;
  /**
   * Passed in rather than loaded here, so that a parent can split one loaded list between several
   * of these components.
   */
  files: ReturnType<typeof useOfficeList>;
  /** Needed for PowerPoint files. */
  makeSlides?: (presentation: File) => void;
}

/** Lists the office files of a project, which open in other programs. */
export function OfficeFileList({ boardId, canEdit, files, makeSlides }: OfficeFileListProps) {
  const { rows, status, hasMore, retry } = files;
  const { t } = useTranslation(['officeFiles', 'pages', 'common']);
  // The whole collection of open files is selected, so the list renders again when the store
  // replaces it. Each card then looks up its own file by row id.
  const opened = useStore(openFiles, ({ files }) => files);
  const open = (row: Pick<OfficeFileRow, 'id' | 'title'>) => void openOfficeFile({ ...row, boardId });

  function cardOf(row: OfficeFileRow) {
    // Undefined for a row that is not open. Its remark is then just the kind and it has no finish
    // button; an open file gets two parts, kind and step, joined by a dot.
    const file = memberOf(opened, row.id);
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
    // Splits off the first group so that the office entries can be appended to it, while the other
    // groups keep their place and order.
    const [first, ...others] = documentMenu(
      { boardId, canEdit },
      {
        open: () => open(row),
        rename: ask.name,
        // Without a target the copy is a duplicate. The same command receives a target when a
        // project was chosen in the copy dialog.
        duplicate: () => void copyOfficeFile(boardId, row),
        copyTo: ask.project,
        place: () => officeCards.placeOnBoard({ ...row, boardId }),
        remove: () => void removeOfficeFile(boardId, row),
      },
    );
    // Does not depend on canEdit, so people who can only read still have a way to get the file.
    const download = { label: t('download'), icon: Download, run: () => void downloadOfficeFile(row.id) };
    // False for readers and for kinds other than docx and hwpx, so an xlsx or pptx file has no
    // such entry.
    const toPage = canEdit &&
      (row.kind === 'docx' || row.kind === 'hwpx') && {
        label: t('pages:import.toPage'),
        icon: FileInput,
        run: () => void importOfficeFile(boardId, row),
      };
    // Depends on the callback and not on row.kind. A caller that passes makeSlides must therefore
    // pass only presentations as rows, as FileSections does.
    const toSlides = canEdit &&
      makeSlides && {
        label: t('makeSlides'),
        icon: Presentation,
        // If reading yields no file, makeSlides is not called.
        run: () => void readPresentation({ ...row, boardId }).then((file) => file && makeSlides(file)),
      };
    // The first group may be missing, so its entries fall back to an empty list and the download
    // remains available.
    return [{ entries: [...(first?.entries ?? []), download, toPage, toSlides] }, ...others];
  }

  return (
    <>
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
      {hasMore && <SectionNote>{t('hasMore')}</SectionNote>}
    </>
  );
}
