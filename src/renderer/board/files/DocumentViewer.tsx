import { ChevronLeft, ChevronRight, Download, ImagePlus, Images, X, ZoomIn, ZoomOut } from 'lucide-react';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { textOf } from '../../locales/index.ts';
import { Button, IconButton, Message, RetryButton, useEscape, useFocusInside } from '../../ui/index.ts';
import styles from './DocumentViewer.module.css';
import { downloadDocument, putPageOnBoard } from './documentActions.ts';
import { boardDocumentErrorText, documentOf, hasPages } from './documentNode.ts';
import { closePages, firstPageOf, keepOpenDuring, openStoredPages } from './documentPages.ts';
import { closeDocument, type OpenDocument } from './documentViewer.ts';
import { putAllPagesOnBoard, useIsExtracting } from './extractPages.ts';
import { addMissingFirstPage } from './firstPage.ts';
import { type PdfPages, renderPage } from './pdfRenderer.ts';

type Reading = { pages: PdfPages } | { failure: string } | null;

/** A high maximum zoom, because floor plans contain small details. */
const ZOOM_STEP = 2;
const MAX_ZOOM = 8;
const ZOOM_KEYS: Readonly<Record<string, number>> = { '+': ZOOM_STEP, '=': ZOOM_STEP, '-': 1 / ZOOM_STEP };
/** The largest side that is safe for a canvas, in pixels. */
const LONGEST_SIDE = 8_000;

/** Shows the pages of a document over the board. */
export function DocumentViewer({ canvas, node }: OpenDocument) {
  const { t } = useTranslation(['canvas', 'common']);
  const [number, setNumber] = useState(1);
  const [zoom, setZoom] = useState(1);
  const [attempt, setAttempt] = useState(0);
  const frame = useRef<HTMLElement>(null);
  const document = documentOf(node);
  const isExtracting = useIsExtracting(node.id);
  const reading = usePages({ canvas, node }, attempt);
  const pages = reading && 'pages' in reading ? reading.pages : null;
  useEscape(true, closeDocument);
  // Otherwise keys would go to the board and move its selected nodes.
  useFocusInside(frame);
  if (!document) return null;
  const count = pages?.numPages ?? 0;
  const turn = (by: number) => setNumber((page) => Math.min(Math.max(1, page + by), Math.max(1, count)));
  const magnify = (by: number) => setZoom((now) => Math.min(MAX_ZOOM, Math.max(1, now * by)));
  const steps: Readonly<Record<string, number>> = {
    ArrowLeft: -1,
    ArrowUp: -1,
    PageUp: -1,
    ArrowRight: 1,
    ArrowDown: 1,
    PageDown: 1,
    Home: -count,
    End: count,
  };
  return (
    <section
      ref={frame}
      tabIndex={-1}
      className={styles.viewer}
      data-bare={!pages || undefined}
      aria-label={document.fileName}
      data-own-pointer
      // Keep these events from the board behind the viewer.
      onKeyDown={(event) => {
        event.stopPropagation();
        const by = steps[event.key];
        const magnified = ZOOM_KEYS[event.key];
        if (by === undefined && !magnified) return;
        event.preventDefault();
        if (by !== undefined) turn(by);
        else if (magnified) magnify(magnified);
      }}
      onWheel={(event) => event.stopPropagation()}
    >
      <header className={styles.bar}>
        <h2>{document.fileName}</h2>
        <div className={styles.tools}>
          {pages && (
            <>
              <div className={styles.steps}>
                <IconButton
                  icon={ChevronLeft}
                  label={t('boardDocument.previous')}
                  disabled={number === 1}
                  onClick={() => turn(-1)}
                />
                <span className={styles.number}>
                  {number} / {count}
                </span>
                <IconButton
                  icon={ChevronRight}
                  label={t('boardDocument.next')}
                  disabled={number === count}
                  onClick={() => turn(1)}
                />
              </div>
              <div className={styles.steps}>
                <IconButton
                  icon={ZoomOut}
                  label={t('zoom.out')}
                  shortcut="-"
                  disabled={zoom === 1}
                  onClick={() => magnify(1 / ZOOM_STEP)}
                />
                <IconButton
                  icon={ZoomIn}
                  label={t('zoom.in')}
                  shortcut="+"
                  disabled={zoom === MAX_ZOOM}
                  onClick={() => magnify(ZOOM_STEP)}
                />
              </div>
              {canvas.isEditable() && <PutOnBoard canvas={canvas} node={node} pages={pages} number={number} />}
              {canvas.isEditable() && count > 1 && (
                <Button icon={Images} busy={isExtracting} onClick={() => void putAllPagesOnBoard(canvas, node, pages)}>
                  {t('boardDocument.putAllOnBoard')}
                </Button>
              )}
            </>
          )}
          <Button icon={Download} onClick={() => void downloadDocument(canvas, node)}>
            {t('boardDocument.download')}
          </Button>
        </div>
        <IconButton icon={X} label={t('common:actions.close')} shortcut="Escape" onClick={closeDocument} />
      </header>
      {pages && <SmallPages pages={pages} number={number} onChoose={setNumber} />}
      <div
        className={styles.stage}
        data-zoomed={zoom > 1 || undefined}
        onPointerMove={({ buttons, currentTarget, movementX, movementY }) => {
          if (buttons) currentTarget.scrollBy(-movementX, -movementY);
        }}
      >
        {pages && <Page key={number} pages={pages} number={number} zoom={zoom} />}
        {!reading && <Message role="status" title={t('boardDocument.opening')} />}
        {reading && 'failure' in reading && (
          <Message role="alert" title={reading.failure}>
            {hasPages(document.kind) && <RetryButton onRetry={() => setAttempt(attempt + 1)} />}
          </Message>
        )}
      </div>
    </section>
  );
}

function usePages({ canvas, node }: OpenDocument, attempt: number): Reading {
  const [reading, setReading] = useState<Reading>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt reads it anew
  useEffect(() => {
    const document = documentOf(node);
    if (!document) return;
    let isCurrent = true;
    let opened: PdfPages | null = null;
    const close = () => void (opened && closePages(opened));
    const open = async () => {
      opened = await openStoredPages(canvas, node);
      if (!isCurrent) return close();
      const pages = opened;
      setReading({ pages });
      void addMissingFirstPage(canvas, node.id, () => firstPageOf(pages));
    };
    setReading(null);
    open().catch((error: unknown) => {
      const failure = hasPages(document.kind)
        ? boardDocumentErrorText(error, (key) => textOf(FAILURES_HERE[key] ?? key))
        : textOf('canvas:boardDocument.noPages');
      if (isCurrent) setReading({ failure });
    });
    return () => {
      isCurrent = false;
      close();
    };
  }, [canvas, node, attempt]);
  return reading;
}

/** The viewer opens documents instead of importing them, so it replaces the errors of uploads. */
const FAILURES_HERE: Readonly<Record<string, 'canvas:boardDocument.notOpened'>> = {
  'canvas:boardDocument.importFailed': 'canvas:boardDocument.notOpened',
  'canvas:boardDocument.notAllowed': 'canvas:boardDocument.notOpened',
};

function PutOnBoard({ canvas, node, pages, number }: OpenDocument & { pages: PdfPages; number: number }) {
  const { t } = useTranslation('canvas');
  const [isBusy, setBusy] = useState(false);
  const put = async () => {
    setBusy(true);
    await keepOpenDuring(pages, putPageOnBoard(canvas, node, pages, number)).finally(() => setBusy(false));
  };
  return (
    <Button variant="primary" icon={ImagePlus} busy={isBusy} onClick={() => void put()}>
      {t('boardDocument.putOnBoard')}
    </Button>
  );
}

interface PagesProps {
  pages: PdfPages;
  number: number;
}

function Page({ pages, number, zoom }: PagesProps & { zoom: number }) {
  const place = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const stage = place.current?.parentElement;
    if (!stage || zoom === 1) return;
    stage.scrollTo((stage.scrollWidth - stage.clientWidth) / 2, (stage.scrollHeight - stage.clientHeight) / 2);
  }, [zoom]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: every step of the zoom is drawn anew, and sharper
  useEffect(() => {
    const element = place.current;
    if (!element) return;
    const { width, height } = element.getBoundingClientRect();
    const side = Math.max(width, height) * devicePixelRatio;
    return showPage(element, { pages, number }, Math.min(LONGEST_SIDE, side));
  }, [pages, number, zoom]);
  return <div ref={place} className={styles.page} style={{ width: `${zoom * 100}%`, height: `${zoom * 100}%` }} />;
}

const SMALL_SIDE = 280;

function SmallPages({ pages, number, onChoose }: PagesProps & { onChoose: (number: number) => void }) {
  const { t } = useTranslation('canvas');
  const list = useRef<HTMLOListElement>(null);
  useEffect(() => {
    list.current?.children[number - 1]?.scrollIntoView({ block: 'nearest' });
  }, [number]);
  return (
    <ol ref={list} className={styles.pages}>
      {Array.from({ length: pages.numPages }, (_, index) => index + 1).map((page) => (
        <li key={page}>
          <button
            type="button"
            aria-label={t('boardDocument.page', { number: page })}
            aria-current={page === number || undefined}
            onClick={() => onChoose(page)}
          >
            <SmallPage pages={pages} number={page} />
            {page}
          </button>
        </li>
      ))}
    </ol>
  );
}

/** Drawn only when it scrolls into view, because catalogs have hundreds of pages. */
function SmallPage({ pages, number }: PagesProps) {
  const place = useRef<HTMLSpanElement>(null);
  useEffect(() => {
    const element = place.current;
    if (!element) return;
    let release: (() => void) | undefined;
    const observer = new IntersectionObserver((entries) => {
      if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
      observer.disconnect();
      release = showPage(element, { pages, number }, SMALL_SIDE);
    });
    observer.observe(element);
    return () => {
      observer.disconnect();
      release?.();
    };
  }, [pages, number]);
  return <span ref={place} className={styles.small} />;
}

function showPage(element: HTMLElement, { pages, number }: PagesProps, side: number): () => void {
  let isCurrent = true;
  renderPage(pages, number, side).then(
    (canvas) => isCurrent && element.replaceChildren(canvas),
    (error: unknown) => isCurrent && console.warn('[board] a page could not be drawn:', error),
  );
  return () => {
    isCurrent = false;
  };
}
