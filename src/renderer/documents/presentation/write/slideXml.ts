/** Writes the XML of an edited slide. */
import type { PptxSlideModel, SlideElement } from '../model/elements.ts';
import type { PptxPackage } from '../package/pptxPackage.ts';
import { readSlide } from '../slides/readSlide.ts';
import { patchElement } from './elementXml.ts';

export interface PptxEditContext {
  /** The slides in the order of the presentation. */
  deck: { slides: PptxSlideModel[] };
  /** The package that they were read from. */
  archive: PptxPackage;
}

export function isChangedSlide({ structureDirty, elements }: PptxSlideModel): boolean {
  return structureDirty === true || elements.some(({ dirty }) => dirty);
}

/** Everything around and between the elements is kept. */
export function serializeSlide(slide: PptxSlideModel, archive: PptxPackage): string {
  // Compares with the slide in the file, so that editors don't have to track changes.
  const before = slide.elements.some(({ dirty }) => dirty) ? readSlide(archive, slide.path) : null;
  const written = slide.elements.map((element) => {
    const { originalXml, spIndex, gapAfter = '' } = element.anchor;
    const old = element.dirty && before?.elements.find(({ anchor }) => anchor.spIndex === spIndex);
    return (old ? patchElement(element, old, originalXml) : originalXml) + gapAfter;
  });
  return slide.bodyPrefix + written.join('') + slide.bodySuffix;
}

/** Writes the slide into the package and replaces it in the deck with a freshly read one. */
export function commitSlide(context: PptxEditContext, index: number): PptxSlideModel | undefined {
  const slide = context.deck.slides[index];
  if (!slide) return undefined;
  const text = new TextEncoder().encode(serializeSlide(slide, context.archive));
  const before = context.archive.entries.get(slide.path);
  context.archive.entries.set(slide.path, text);
  const read = readWritten(context.archive, slide.path);
  if (read) context.deck.slides[index] = read;
  // Don't save XML that can't be read again: it would damage the presentation.
  else if (before) context.archive.entries.set(slide.path, before);
  return read;
}

function readWritten(archive: PptxPackage, path: string): PptxSlideModel | undefined {
  try {
    return readSlide(archive, path) ?? undefined;
  } catch {
    return undefined;
  }
}

export function elementIdsFrom(elements: readonly SlideElement[], start: number): string[] {
  return elements.slice(start).map(({ id }) => id);
}
