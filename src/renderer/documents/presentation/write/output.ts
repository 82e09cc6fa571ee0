import { type Zippable, zipSync } from 'fflate';
import { isChangedSlide, type PptxEditContext, serializeSlide } from './slideXml.ts';

/** Pictures and media are compressed already. */
const COMPRESSIBLE = new Set(['xml', 'rels', 'vml', 'txt', 'svg', 'emf', 'wmf', 'bmp', 'bin', 'json']);
/** The first moment that an archive can name, so that equal presentations give equal files. */
const NO_TIME = new Date(1980, 0, 1);

/** Every part as it was, but for the slides that were changed. */
export function buildOutputArchive({ deck, archive }: PptxEditContext): Zippable {
  const changed = new Map(
    deck.slides
      .filter(isChangedSlide)
      .map((slide) => [slide.path, new TextEncoder().encode(serializeSlide(slide, archive))]),
  );
  const parts = [...archive.entries].map(([path, bytes]) => {
    const extension = path.slice(path.lastIndexOf('.') + 1).toLowerCase();
    const level = COMPRESSIBLE.has(extension) ? 6 : 0;
    return [path, [changed.get(path) ?? bytes, { level, mtime: NO_TIME }]] as const;
  });
  return Object.fromEntries(parts) as Zippable;
}

/** The bytes of the PPTX file. */
export function writePresentation(context: PptxEditContext): Uint8Array<ArrayBuffer> {
  return zipSync(buildOutputArchive(context));
}
