import { messageOf } from '../../../../shared/errors/codedError.ts';
import { i18n } from '../../../locales/index.ts';
import { printHtml, saveHtmlAsPdf } from '../../../platform/downloads/printing.ts';
import { addToast } from '../../../ui/index.ts';
import { buildGanttPdfSheet, type GanttSheetInput } from './ganttPdfExport.ts';

export async function printGantt(target: 'pdf' | 'paper', input: GanttSheetInput): Promise<void> {
  try {
    const sheet = await buildGanttPdfSheet(input);
    if (!sheet.ok) {
      const isEmpty = sheet.error === 'gantt_empty';
      const message = isEmpty ? i18n.t('canvas:planning.nothingToPrint') : i18n.t('canvas:planning.tooManyRows', sheet);
      addToast({ type: 'warning', message });
    } else if (target === 'paper') await printHtml(sheet.html, { landscape: true });
    else if (await saveHtmlAsPdf(sheet.html, sheet.defaultName))
      addToast({ type: 'success', message: i18n.t('canvas:planning.pdfSaved') });
  } catch (error) {
    console.warn('[planning] the chart could not be printed:', messageOf(error));
    const [title, message] = [i18n.t('canvas:planning.printFailed'), i18n.t('canvas:planning.printFailedDetail')];
    addToast({ type: 'error', title, message });
  }
}
