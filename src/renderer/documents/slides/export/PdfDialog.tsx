import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { i18n, type TextKey, textOf } from '../../../locales/index.ts';
import { commonFailureTextOr } from '../../../platform/errors/commonFailures.ts';
import { addToast, Button, Dialog, Progress, Radio } from '../../../ui/index.ts';
import { waitForClosingSlides } from '../session/closingSlides.ts';
import { callDrawings } from '../session/drawingCalls.ts';
import styles from './PdfDialog.module.css';
import { MAX_PDF_PAGES } from './pageReads.ts';
import type { PdfRun, PdfVariant } from './slidePdf.ts';

const CHOICES = [
  { variant: 'clean', label: 'pdfExport.clean', hint: 'pdfExport.cleanHint' },
  { variant: 'notes', label: 'pdfExport.withNotes', hint: 'pdfExport.withNotesHint' },
] as const;

const NO_PROGRESS = { done: 0, total: 1 };

export interface PdfDialogProps {
  place: PdfRun['place'];
  boardId: PdfRun['boardId'];
  /** Called before the export, to save unsaved changes. */
  beforeReading?: () => Promise<unknown>;
  /** Prints the slides instead of saving a file. */
  onPaper?: boolean;
  onClose: () => void;
}

/** Saves slides as a PDF or prints them. Asks whether to include the review comments, if there are any. */
export function PdfDialog({ place, boardId, beforeReading, onPaper = false, onClose }: PdfDialogProps) {
  const { documentSpace, id } = place;
  const { t } = useTranslation(['markup', 'common']);
  const title = t(onPaper ? 'pdfExport.print' : 'pdfExport.title');
  const [variant, setVariant] = useState<PdfVariant>('clean');
  /** Null while the user is asked. */
  const [progress, setProgress] = useState<{ done: number; total: number } | null>(NO_PROGRESS);
  const abort = useRef<AbortController | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the export must only start once
  useEffect(() => {
    if (!abort.current) void run(prepare);
    return () => abort.current?.abort();
  }, []);

  async function run(task: (signal: AbortSignal) => Promise<void>): Promise<void> {
    abort.current = new AbortController();
    const { signal } = abort.current;
    setProgress(NO_PROGRESS);
    try {
      await task(signal);
    } catch (error) {
      if (signal.aborted) return;
      console.warn('[slides] PDF failed:', error);
      addToast({ type: 'error', message: pdfDownloadErrorMessage(error) });
      onClose();
    }
  }

  async function prepare(signal: AbortSignal): Promise<void> {
    await beforeReading?.();
    // In the list of a project, the user may have left these slides a moment ago.
    await waitForClosingSlides(id);
    const { document } = await callDrawings('drawing-document:load', { documentSpace, id, pageId: null });
    signal.throwIfAborted();
    if (document.pages.some(({ reviewCount }) => reviewCount > 0)) setProgress(null);
    else await save(signal);
  }

  async function save(signal: AbortSignal): Promise<void> {
    const { downloadSlidesPdf } = await import('./slidePdf.ts');
    const missing = await downloadSlidesPdf({
      place: { documentSpace, id },
      boardId,
      variant,
      target: onPaper ? 'paper' : 'file',
      signal,
      words: {
        notes: t('pdfExport.notes'),
        page: (number) => t('pdfExport.page', { number }),
        status: (status) => t(`review.${status}`),
      },
      onProgress: (done, total) => setProgress({ done, total }),
    });
    if (missing) {
      const message = t(onPaper ? 'pdfExport.printedWithout' : 'pdfExport.savedWithout', { count: missing });
      addToast({ type: 'warning', message });
    } else if (missing === 0 && !onPaper) addToast({ type: 'success', message: t('pdfExport.saved') });
    onClose();
  }

  return (
    <Dialog
      open
      insistent={progress !== null}
      onClose={onClose}
      title={title}
      actions={
        <>
          <Button onClick={onClose}>{t('common:actions.cancel')}</Button>
          {!progress && (
            <Button variant="primary" onClick={() => void run(save)}>
              {title}
            </Button>
          )}
        </>
      }
    >
      {progress ? (
        <Progress
          label={t(onPaper ? 'pdfExport.preparing' : 'pdfExport.running')}
          // After the last page, the file is written, which takes a while too.
          percent={progress.done < progress.total ? (progress.done / progress.total) * 100 : null}
          detail={t('import.progress', progress)}
        />
      ) : (
        <Radio.Group value={variant} onChange={(next) => setVariant(next as PdfVariant)} aria-label={title}>
          <div className={styles.choices}>
            {CHOICES.map(({ variant: value, label, hint }) => (
              <Radio key={value} value={value} label={t(label)} description={t(hint)} />
            ))}
          </div>
        </Radio.Group>
      )}
    </Dialog>
  );
}

function pdfDownloadErrorMessage(error: unknown): string {
  const code = codeOf(error) ?? messageOf(error);
  if (code === 'drawing_pdf_export_too_many_pages')
    return i18n.t('markup:pdfExport.tooManyPages', { limit: MAX_PDF_PAGES });
  const key = `markup:pdfExport.errors.${code}`;
  const isKnown = /^[a-z_]+$/.test(code) && i18n.exists(key);
  return isKnown ? textOf(key as TextKey) : commonFailureTextOr(error, i18n.t('markup:pdfExport.failed'));
}
