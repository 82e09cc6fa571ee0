/*
 * Wraps the list of office files in a titled section and, for editors, adds ways to bring files
 * in: choosing them, dropping them or creating an empty one. The rows come from the parent, and
 * the commands here get only the project id, so new files appear once the parent's list has them.
 */
import { FilePlus2, FileSpreadsheet, FileText, Plus } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { chooseOfficeFiles, createOfficeFile, dropOfficeFiles } from '../../documents/office/officeCommands.ts';
import { openOfficeFile } from '../../documents/office/openFiles.ts';
import { ActionMenu, Button } from '../../ui/index.ts';
import { SectionHome } from '../SectionHome.tsx';
import { OfficeFileList, type OfficeFileListProps } from './OfficeFileList.tsx';

/** Lists the Word, Hangul and Excel files of a project. PowerPoint files are listed with its slides. */
export function OfficeSection({ boardId, canEdit, files }: OfficeFileListProps) {
  const { t } = useTranslation(['officeFiles', 'common']);
  // Readers do not see an empty section, which also holds while loading as long as there are no
  // rows. A failed list stays visible, so that its error and retry can be reached.
  if (!canEdit && files.status !== 'failed' && files.rows.length === 0) return null;

  // Opens the new file as soon as it exists. When creating yields nothing, the chain ends there
  // and no file is opened.
  const create = (kind: 'docx' | 'hwpx' | 'xlsx') =>
    void createOfficeFile(boardId, kind).then((file) => file && openOfficeFile({ ...file, boardId }));
  const ways = () => [
    {
      entries: [
        { label: t('addFromComputer'), icon: FilePlus2, run: () => void chooseOfficeFiles(boardId) },
        { label: t('newWord'), icon: FileText, run: () => create('docx') },
        { label: t('newHangul'), icon: FileText, run: () => create('hwpx') },
        { label: t('newEstimate'), icon: FileSpreadsheet, run: () => create('xlsx') },
      ],
    },
  ];

  return (
    <SectionHome
      title={t('title')}
      onDrop={canEdit ? (event) => dropOfficeFiles(boardId, event) : undefined}
      action={
        canEdit && (
          <ActionMenu groups={ways}>
            <Button icon={Plus}>{t('add')}</Button>
          </ActionMenu>
        )
      }
    >
      <OfficeFileList boardId={boardId} canEdit={canEdit} files={files} />
    </SectionHome>
  );
}
