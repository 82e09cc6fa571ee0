/** Saves HTML documents as PDF files and prints them. A notice is shown while the document is being prepared. */
import { codedError } from '../../../shared/errors/codedError.ts';
import { invokeMain } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { addToast, dismissToast } from '../../ui/index.ts';
import { holdWindowDuring } from '../closing/holdWindowDuring.ts';
import { saveDownload } from './downloadActivity.ts';

/** Returns false if the user cancels the save dialog. */
export async function saveHtmlAsPdf(html: string | Promise<string>, defaultName: string): Promise<boolean> {
  const pdf = await withNotice('activity:print.creatingPdf', async () =>
    invokeMain('export:page-print-to-pdf', { html: await html, defaultName }),
  );
  if (!pdf.success) throw codedError(pdf.error);
  const saved = await saveDownload({ source: { base64: pdf.base64 }, defaultName, mimeType: 'application/pdf' });
  if (!saved.success && !('canceled' in saved)) throw codedError(saved.error);
  return saved.success;
}

/** Resolves when the print dialog is closed. */
export async function printHtml(html: string | Promise<string>, { landscape = false } = {}): Promise<void> {
  const document = await withNotice('activity:print.preparing', async () => html);
  const printed = await invokeMain('export:page-print', { html: document, landscape });
  if (!printed.success && !('canceled' in printed)) throw codedError(printed.error);
}

async function withNotice<Result>(
  text: 'activity:print.creatingPdf' | 'activity:print.preparing',
  task: () => Promise<Result>,
): Promise<Result> {
  const notice = addToast({ message: i18n.t(text), duration: 0 });
  try {
    return await holdWindowDuring(task());
  } finally {
    dismissToast(notice);
  }
}
