import { i18n } from '../../../locales/index.ts';

export interface SlideImportResult {
  title: string;
  /** The number of pages that were added to existing slides. Missing if new slides were created. */
  pages?: number;
  missingPictures: number;
}

/** Returns a message that says what an import has added. */
export function slideImportMessage(results: readonly SlideImportResult[]): string {
  const slides = results.filter(({ pages }) => !pages).length;
  const pages = sumOf(results.map((result) => result.pages ?? 0));
  const missing = sumOf(results.map(({ missingPictures }) => missingPictures));
  const added = () => {
    if (pages && slides) return i18n.t('slideCards:deck.addedBoth', { slides, pages });
    if (pages) return i18n.t(pages === 1 ? 'slideCards:deck.addedPage' : 'slideCards:deck.addedPages', { pages });
    return i18n.t(slides === 1 ? 'slideCards:deck.added' : 'slideCards:deck.addedSlides', { slides });
  };
  const left = missing > 0 ? [i18n.t('slideCards:deck.missingPictures', { count: missing })] : [];
  return [added(), results.at(-1)?.title, ...left].join(' · ');
}

function sumOf(numbers: readonly number[]): number {
  return numbers.reduce((sum, number) => sum + number, 0);
}
