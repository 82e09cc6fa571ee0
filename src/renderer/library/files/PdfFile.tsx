import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { openPdfAt, type PdfPages, renderPage } from '../../board/files/pdfRenderer.ts';
import { Message, SkeletonRows } from '../../ui/index.ts';
import styles from './FileViewer.module.css';

const LONG_SIDE = 1800;

/** Shows a PDF and only downloads the parts that the visible pages need. */
export function PdfFile({ url }: { url: string }) {
  const { t } = useTranslation('fileLibrary');
  const [pages, setPages] = useState<PdfPages | 'failed' | null>(null);
  useEffect(() => {
    let isOver = false;
    const opening = openPdfAt(url);
    opening.then(
      (opened) => !isOver && setPages(opened),
      () => !isOver && setPages('failed'),
    );
    return () => {
      isOver = true;
      opening.then((opened) => opened.loadingTask.destroy()).catch(() => {}); // The PDF could not be opened, so there is nothing to close.
    };
  }, [url]);
  if (pages === 'failed') return <Message role="alert" title={t('viewer.failed')} />;
  if (!pages) return <SkeletonRows />;
  return (
    <ol className={styles.pages}>
      {Array.from({ length: pages.numPages }, (_, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: pages have no id
        <Page key={index} pages={pages} number={index + 1} />
      ))}
    </ol>
  );
}

function Page({ pages, number }: { pages: PdfPages; number: number }) {
  const { t } = useTranslation('fileLibrary');
  const place = useRef<HTMLLIElement>(null);
  useEffect(() => {
    const element = place.current;
    if (!element) return;
    const observer = new IntersectionObserver(
      (entries) => {
        if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
        observer.disconnect();
        renderPage(pages, number, LONG_SIDE).then(
          (canvas) => element.replaceChildren(canvas),
          (error) => console.warn('[file-library] a page could not be drawn:', error),
        );
      },
      { rootMargin: '400px' },
    );
    observer.observe(element);
    return () => observer.disconnect();
  }, [pages, number]);
  return <li ref={place} aria-label={t('viewer.page', { number })} />;
}
