/*
 * Lets the user choose a project and copies the selected files to it. The files may come from
 * several projects, so they are grouped by source project and sent in batches, one after the
 * other. When all batches have succeeded, a notice offers to open the target with its file panel.
 */
import { useTranslation } from 'react-i18next';
import type { LibraryFile } from '../../../shared/fileLibrary/libraryFiles.ts';
import { slicesOf } from '../../../shared/records/slices.ts';
import { showPanel } from '../../board/screen/sidePanel.ts';
import { editableProjects, ProjectDialog } from '../../documents/items/CopyItemDialog.tsx';
import type { CopyTarget } from '../../documents/items/itemCopies.ts';
import { notifyCopied } from '../../documents/items/notifyCopied.ts';
import { openPage } from '../../platform/pages/navigation.ts';
import { fileLibraryRequest, notifyOnFailure } from './libraryCalls.ts';
import { noteNewFiles } from './transfers.ts';

/** The server refuses larger requests. */
const COPIES_PER_REQUEST = 100;

export function CopyFilesDialog({ files, onClose }: { files: readonly LibraryFile[]; onClose: () => void }) {
  const { t } = useTranslation('fileLibrary');
  async function copy(target: CopyTarget): Promise<void> {
    // The dialog closes before the first request, so the user does not have to wait for the
    // copies.
    onClose();
    // The target may already contain some of the selected files.
    const wanted = files.filter(({ boardId }) => boardId !== target.id);
    // Each request names one source project. With 250 files from one project and 20 from another,
    // there are four requests: 100, 100, 50 and 20.
    for (const [boardId, own] of Map.groupBy(wanted, (file) => file.boardId)) {
      for (const batch of slicesOf(own, COPIES_PER_REQUEST)) {
        const body = { boardId, ids: batch.map(({ id }) => id), targetBoardId: target.id };
        // The first failure ends the whole copy without the final notice. Batches that succeeded
        // before it are not undone.
        if (!(await notifyOnFailure(fileLibraryRequest('copyToProject', body)))) return;
        // This runs after each batch, so files that were copied before a later failure are noted
        // too.
        noteNewFiles();
      }
    }
    notifyCopied(target, () => {
      openPage('board', { id: target.id });
      showPanel('files');
    });
  }
  // A project is offered if at least one selected file lies outside it. Files from one project
  // rule that project out, while files from two projects leave both as targets.
  const isElsewhere = ({ id }: { id: string }) => files.some(({ boardId }) => boardId !== id);
  return (
    <ProjectDialog
      title={t('copyTo')}
      targets={editableProjects().filter(isElsewhere)}
      onChoose={(target) => void copy(target)}
      onClose={onClose}
    />
  );
}
