import { codedError, messageOf } from '../../../../shared/errors/codedError.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { i18n } from '../../../locales/index.ts';
import { saveDownload } from '../../../platform/downloads/downloadActivity.ts';
import { addToast } from '../../../ui/index.ts';
import { buildGanttPdfSheet, type GanttSheetInput } from './ganttPdfExport.ts';

export async function printGantt(target: 'pdf' | 'paper', input: GanttSheetInput): Promise<void> {
  try {
    const sheet = await buildGanttPdfSheet(input);
    if (!sheet.ok) {
      const isEmpty = sheet.error === 'gantt_empty';
      const message = isEmpty ? i18n.t('canvas:planning.nothingToPrint') : i18n.t('canvas:planning.tooManyRows', sheet);
      addToast({ type: 'warning', message });
    } else if (target === 'pdf') await savePdf(sheet);
    else {
      const printed = await invokeMain('export:page-print', { html: sheet.html, landscape: true });
      if (!printed.success && !('canceled' in printed)) throw codedError(printed.error);
    }
  } catch (error) {
    console.warn('[planning] the chart could not be printed:', messageOf(error));
    const [title, message] = [i18n.t('canvas:planning.printFailed'), i18n.t('canvas:planning.printFailedDetail')];
    addToast({ type: 'error', title, message });
  }
}

async function savePdf({ html, defaultName }: { html: string; defaultName: string }): Promise<void> {
  const pdf = await invokeMain('export:page-print-to-pdf', { html, defaultName });
  if (!pdf.success) throw codedError(pdf.error);
  const request = { source: { base64: pdf.base64 }, defaultName, mimeType: 'application/pdf' };
  const saved = await saveDownload(request);
  if (saved.success) addToast({ type: 'success', message: i18n.t('canvas:planning.pdfSaved') });
  else if (!('canceled' in saved)) throw codedError(saved.error);
}
