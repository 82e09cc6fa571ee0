/** Converts a PPTX file to pages of a drawing document. Run it in a worker: a large deck takes seconds. */
import { pause } from '../../../shared/async/pause.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import { listOmissions, type Omission } from './editable/omissions.ts';
import type { ImportedObject } from './editable/overlayObjects.ts';
import { createSlideReader, openPptxPackage, type PptxPackage, type SlideReader } from './nalvePptxReader.ts';
import { withoutOrientation } from './package/photoOrientation.ts';
import { type EditableSlide, importSlide } from './pptxEditableImport.ts';

export interface ImportOptions {
  signal?: AbortSignal;
  onProgress?: (done: number, total: number) => void;
}

export interface ImportedPresentation {
  pages: EditableSlide[];
  /** The picture files used on the pages, by `mediaRef`. */
  pictures: Map<string, Uint8Array<ArrayBuffer>>;
  /** Tell the user about these. */
  omissions: Omission[];
}

const SLICE_MS = 50;

/** Skips damaged slides. Throws an error with a code if the file can't be read at all. */
export async function importPresentation(
  bytes: Uint8Array,
  { signal, onProgress }: ImportOptions = {},
): Promise<ImportedPresentation> {
  const archive = await openPptxPackage(bytes);
  const { presentation, readSlide } = openSlides(archive);
  const { slidePaths, size } = presentation;
  const imported: ImportedPresentation = { pages: [], pictures: new Map(), omissions: [] };
  let sliceStart = performance.now();
  for (const [index, path] of slidePaths.entries()) {
    signal?.throwIfAborted();
    try {
      const slide = readSlide(path);
      if (!slide) throw new Error(`pptx: missing ${path}`);
      imported.pages.push(importSlide(slide, size));
      imported.omissions.push(...listOmissions(slide, index + 1, (media) => archive.entries.get(media)));
    } catch (error) {
      console.warn(`Slide ${index + 1} of a presentation was left out: ${messageOf(error)}`);
      imported.omissions.push({ slide: index + 1, kind: 'slide' });
    }
    onProgress?.(index + 1, slidePaths.length);
    if (performance.now() - sliceStart < SLICE_MS) continue;
    // Lets the worker receive a message that aborts the import.
    await pause(0);
    sliceStart = performance.now();
  }
  for (const mediaRef of imported.pages.flatMap(({ objects }) => objects.flatMap(pictureOf))) {
    const picture = archive.entries.get(mediaRef);
    if (picture) imported.pictures.set(mediaRef, withoutOrientation(picture));
  }
  return imported;
}

/** Adds a code to errors of the presentation part, so that the window can show a message. */
function openSlides(archive: PptxPackage): SlideReader {
  try {
    return createSlideReader(archive);
  } catch (error) {
    throw codedError('office_file_damaged', { message: messageOf(error), cause: error });
  }
}

function pictureOf(object: ImportedObject): string[] {
  return object.type === 'imported-picture' ? [object.mediaRef] : [];
}
