/*
 * Opens the given files, shows their pages with all of them selected, and imports the selected
 * ones into existing slides or into new ones. `phase` decides what is shown and which buttons
 * work: it goes from reading to choosing to importing. If adding to existing slides fails or is
 * canceled, the discarding phase first removes the added pages, and ends in partial-error if that
 * fails too. The refs hold what must outlast a render: the abort controller, the batch id that the
 * removal needs, and the promise of the running import, which delays closing the files.
 */
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ProjectId } from '../../../../shared/ids.ts';
import { nameWithoutExtension } from '../../../../shared/records/texts.ts';
import { chooseFiles } from '../../../bridge/index.ts';
import { holdWindowDuring } from '../../../platform/closing/holdWindowDuring.ts';
import { createFileNotices } from '../../../platform/errors/fileNotices.ts';
import { addToast, Button, Dialog, Progress, Skeleton } from '../../../ui/index.ts';
import { describeSlideError } from '../errorTexts.ts';
import type { SlideSession } from '../session/slideSession.ts';
import styles from './ImportDialog.module.css';
import { discardPdfImport, freePagesIn, importAsNewSlides, importIntoSlides, newImportBatchId } from './runImport.ts';
import { drawingPdfImportErrorCode, type OpenedSources, openSources, type SourcePage } from './sourceFiles.ts';

export interface ImportDialogProps {
  files: readonly File[];
  boardId: ProjectId;
  /** The slides to which the pages are added. Null to create new slides. */
  session: SlideSession | null;
  onClose: () => void;
  /** Receives the id of the slides. */
  onDone: (documentId: string) => void;
}

/**
 * After 'failed' the user can choose other files. 'partial-error' means that pages could not be
 * removed from existing slides, so the dialog offers to repeat the removal.
 */
type Phase = 'reading' | 'choosing' | 'importing' | 'discarding' | 'failed' | 'partial-error';

/** Shows the pages of the files and imports the selected ones. */
export function ImportDialog({ files: given, boardId, session, onClose, onDone }: ImportDialogProps) {
  const { t } = useTranslation(['markup', 'common']);
  // Starts with the files from the props and is replaced when the user chooses others after a
  // failure, which runs the reading effect again. Later changes of the prop have no effect.
  const [files, setFiles] = useState(given);
  const [sources, setSources] = useState<OpenedSources | null>(null);
  const [chosen, setChosen] = useState<ReadonlySet<string>>(new Set());
  const [phase, setPhase] = useState<Phase>('reading');
  const [error, setError] = useState('');
  // Kept after a failure: a value above 0 then adds the note `import.keptNothing`.
  const [done, setDone] = useState(0);
  const abort = useRef<AbortController | null>(null);
  const batchId = useRef('');
  // Resolved at first, so that the cleanup below doesn't wait if no import was started.
  const running = useRef(Promise.resolve());
  // For code that continues after an await. Unmounting the dialog doesn't abort a running import.
  const isOpen = useRef(false);
  useEffect(() => {
    isOpen.current = true;
    return () => {
      isOpen.current = false;
    };
  }, []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: read the files again only if they change
  useEffect(() => {
    let opened: OpenedSources | null = null;
    // Belongs to one run of the effect, so a late result for earlier files can't replace that of
    // the current ones.
    let isShown = true;
    setPhase('reading');
    openSources(files).then(
      (next) => {
        opened = next;
        // The cleanup may have run while `opened` was still null, so the files must be closed
        // here.
        if (!isShown) return next.close();
        // Refused files are only reported. The pages of the others can still be imported.
        const notify = createFileNotices();
        for (const { name, failure } of next.refused) {
          notify(name, describeSlideError(drawingPdfImportErrorCode(failure)));
        }
        setSources(next);
        setChosen(new Set(next.pages.map(({ key }) => key)));
        setPhase('choosing');
      },
      (failure: unknown) => {
        if (isShown) fail(failure);
      },
    );
    return () => {
      isShown = false;
      // An import continues after the user has opened another page, and still reads the files.
      void running.current.finally(() => opened?.close());
    };
  }, [files]);

  // Handles failures of the reading and of the import. React ignores state changes after
  // unmounting, so the toast is then what tells the user.
  function fail(failure: unknown): void {
    console.warn('[slides] import failed:', failure);
    const code = drawingPdfImportErrorCode(failure);
    setError(code);
    setPhase('failed');
    // The user has opened another page during the import.
    if (!isOpen.current) addToast({ type: 'error', title: t('import.failed'), message: describeSlideError(code) });
  }

  const pages = sources?.pages ?? [];
  // Filtering the pages, and not reading the set, keeps them in the order of the files, no matter
  // in which order they were clicked.
  const selected = pages.filter(({ key }) => chosen.has(key));
  // If the slides already have 10 pages, at most MAX_SLIDES - 10 can be selected. For new slides
  // the whole limit is free.
  const isTooMany = selected.length > freePagesIn(session);

  // A failed import doesn't reject the promise, but ends in a phase or closes the dialog. The
  // promise settles only after a necessary removal is over, so the files stay open until then.
  async function start(): Promise<void> {
    abort.current = new AbortController();
    // Each attempt has its own id. It is sent with every page added to existing slides, and
    // `discard` passes the same id to remove them.
    batchId.current = newImportBatchId();
    setDone(0);
    setPhase('importing');
    const run = { pages: selected, signal: abort.current.signal, onProgress: setDone };
    try {
      if (session) {
        await importIntoSlides(session, batchId.current, run);
        onDone(session.id);
      } else {
        // The first file gives the name, even if none of its pages is selected: 'Plans.pdf'
        // becomes 'Plans'.
        const title = nameWithoutExtension(files[0]?.name ?? '') || t('documents.untitled');
        const id = await importAsNewSlides(boardId, title, run);
        // Don't take users away from the page that they have opened during the import.
        if (isOpen.current) onDone(id);
      }
    } catch (failure) {
      // Asks the signal and not the error, so that whatever error follows a cancellation closes
      // the dialog instead of being shown as a failure.
      const isCanceled = abort.current.signal.aborted;
      // Only existing slides need this, because createFilledSlides deletes new ones itself. If the
      // removal fails, `discard` has already set the phase and the error, which must not be
      // overwritten here.
      if (session && !(await discard(session))) return;
      if (isCanceled) onClose();
      else fail(failure);
    }
  }

  /** Removes the pages that were already imported. Returns whether that succeeded. */
  async function discard(target: SlideSession): Promise<boolean> {
    setPhase('discarding');
    try {
      await discardPdfImport(target, batchId.current);
      return true;
    } catch (failure) {
      // The batch id stays in its ref, so the button for another try removes the same pages.
      setError(drawingPdfImportErrorCode(failure));
      setPhase('partial-error');
      return false;
    }
  }

  const isWorking = phase === 'importing' || phase === 'discarding';
  // During an import this only requests the cancellation. The dialog stays until the import has
  // noticed the signal and `start` has cleaned up. While pages are being discarded it does
  // nothing, and in the other phases it closes at once.
  const close = () => (phase === 'importing' ? abort.current?.abort() : phase !== 'discarding' && onClose());
  return (
    <Dialog
      open
      insistent={isWorking}
      onClose={close}
      title={t('import.title')}
      width={720}
      actions={
        <>
          <Button onClick={close} disabled={phase === 'discarding'}>
            {t('common:actions.cancel')}
          </Button>
          {phase === 'choosing' && (
            <Button
              variant="primary"
              disabled={selected.length === 0 || isTooMany}
              onClick={() => {
                // The cleanup of the reading effect waits for this promise before it closes the
                // files.
                running.current = holdWindowDuring(start(), 'close_import_running');
              }}
            >
              {t('import.start', { count: selected.length })}
            </Button>
          )}
          {phase === 'partial-error' && session && (
            <Button variant="primary" onClick={() => void discard(session).then((isGone) => isGone && onClose())}>
              {t('import.discardAgain')}
            </Button>
          )}
          {phase === 'failed' && (
            <Button
              variant="primary"
              onClick={() => void chooseFiles('application/pdf,image/*').then((next) => next.length && setFiles(next))}
            >
              {t('import.chooseAnother')}
            </Button>
          )}
        </>
      }
    >
      {phase === 'reading' && (
        <div className={styles.pages} role="status" aria-label={t('import.reading')}>
          {[1, 2, 3, 4].map((tile) => (
            <Skeleton key={tile} height={130} />
          ))}
        </div>
      )}
      {phase === 'choosing' && (
        <>
          <div className={styles.bar}>
            <span>{t('import.choose')}</span>
            <Button size="sm" variant="quiet" onClick={() => setChosen(new Set(pages.map(({ key }) => key)))}>
              {t('import.all')}
            </Button>
            <Button size="sm" variant="quiet" onClick={() => setChosen(new Set())}>
              {t('import.none')}
            </Button>
          </div>
          {isTooMany && <p role="alert">{describeSlideError('drawing_document_page_limit_exceeded')}</p>}
          <ul className={styles.pages}>
            {pages.map((page, index) => (
              <PageChoice
                key={page.key}
                page={page}
                number={index + 1}
                isChosen={chosen.has(page.key)}
                onToggle={() => setChosen((before) => toggled(before, page.key))}
              />
            ))}
          </ul>
        </>
      )}
      {isWorking && (
        <Progress
          label={t(phase === 'importing' ? 'import.running' : 'import.discarding')}
          percent={phase === 'importing' ? (done / selected.length) * 100 : null}
          {...(phase === 'importing' && { detail: t('import.progress', { done, total: selected.length }) })}
        />
      )}
      {(phase === 'failed' || phase === 'partial-error') && (
        <div role="alert">
          <p className={styles.failure}>{t('import.failed')}</p>
          <p>{describeSlideError(error)}</p>
          {phase === 'failed' && done > 0 && <p>{t('import.keptNothing')}</p>}
        </div>
      )}
    </Dialog>
  );
}

/**
 * A button that selects or deselects one page. Its number counts through all files, so the first
 * page of a second file doesn't start at 1 again. If the picture can't be drawn, the page can
 * still be selected.
 */
function PageChoice({
  page,
  number,
  isChosen,
  onToggle,
}: {
  page: SourcePage;
  number: number;
  isChosen: boolean;
  onToggle: () => void;
}) {
  const { t } = useTranslation('markup');
  const place = useRef<HTMLLIElement>(null);
  const [picture, setPicture] = useState<string | null>(null);
  // A file may have hundreds of pages, so only the visible ones are drawn.
  useEffect(() => {
    const watcher = new IntersectionObserver(([entry]) => {
      // The observer also reports once right after `observe`, even for tiles outside the view.
      if (!entry?.isIntersecting) return;
      // One sighting is enough. Otherwise scrolling back and forth would draw the page again each
      // time.
      watcher.disconnect();
      page.thumbnail().then(setPicture, (error: unknown) => console.warn('[slides] a page cannot be drawn:', error));
    });
    if (place.current) watcher.observe(place.current);
    return () => watcher.disconnect();
  }, [page]);
  return (
    <li ref={place}>
      <button type="button" className={styles.page} aria-pressed={isChosen} title={page.title} onClick={onToggle}>
        <span className={styles.picture}>{picture && <img src={picture} alt="" draggable={false} />}</span>
        <span>{t('import.page', { number })}</span>
      </button>
    </li>
  );
}

/**
 * Returns a copy, because React skips the update if it gets the same set. `delete` returns false
 * for a missing key, which is then added: {a, b} and b give {a}, and b once more gives {a, b}.
 */
function toggled(keys: ReadonlySet<string>, key: string): ReadonlySet<string> {
  const next = new Set(keys);
  if (!next.delete(key)) next.add(key);
  return next;
}
