import { type Zippable, zipSync } from 'fflate';
import { isChangedSlide, type PptxEditContext, serializeSlide } from './slideXml.ts';

/** Other files, such as pictures, are already compressed. */
const COMPRESSIBLE = new Set(['xml', 'rels', 'vml', 'txt', 'svg', 'emf', 'wmf', 'bmp', 'bin', 'json']);
/** The earliest date in a ZIP file. A fixed date makes the output deterministic. */
const NO_TIME = new Date(1980, 0, 1);

/** Only writes changed slides. All other parts keep their bytes. */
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

/** Returns the bytes of the PPTX file. */
export function writePresentation(context: PptxEditContext): Uint8Array<ArrayBuffer> {
  return zipSync(buildOutputArchive(context));
}
