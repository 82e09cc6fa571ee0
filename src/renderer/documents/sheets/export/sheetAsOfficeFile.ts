import type { ProjectId } from '../../../../shared/ids.ts';
import type { WorkbookSnapshot } from '../../../../shared/office/workbookSnapshot.ts';
import { i18n } from '../../../locales/index.ts';
import { addToast } from '../../../ui/index.ts';
import { withSlowNotice } from '../../../ui/slowNotice.ts';
import { createXlsxOfficeFile } from '../../office/excelFiles.ts';
import { describeOfficeError } from '../../office/officeCalls.ts';
import { loadOfficeRows } from '../../office/officeRows.ts';
import { downloadOfficeFile, openOfficeFile } from '../../office/openFiles.ts';

/** Long enough to click "Download". Afterwards, the file is still in the project. */
const SAVED_NOTICE_MS = 20_000;

/**
 * Adds a copy of the sheet to its project, so that others can edit it in Excel. The notice also covers the time until all
 * formulas are calculated.
 */
export async function addSheetAsOfficeFile(
  boardId: ProjectId,
  title: string,
  calculated: Promise<WorkbookSnapshot>,
): Promise<void> {
  try {
    const file = await withSlowNotice(i18n.t('sheets:creatingExcel'), async () => {
      const [workbook] = await Promise.all([calculated, i18n.loadNamespaces('officeFiles')]);
      return createXlsxOfficeFile(boardId, { title, workbook });
    });
    addToast({
      type: 'success',
      title: i18n.t('sheets:excelAdded'),
      message: file.title,
      duration: SAVED_NOTICE_MS,
      actions: [
        { label: i18n.t('officeFiles:open'), onClick: () => void openOfficeFile(file) },
        { label: i18n.t('officeFiles:download'), onClick: () => void downloadOfficeFile(file.id) },
      ],
    });
    await loadOfficeRows(boardId).catch(() => {}); // If this fails, the list is loaded when it is shown.
  } catch (error) {
    addToast({ type: 'error', title: i18n.t('sheets:excelFailed'), message: describeOfficeError(error) });
  }
}
