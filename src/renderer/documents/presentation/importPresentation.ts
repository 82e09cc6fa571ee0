/** Converts a PPTX file to pages of a drawing document. Run it in a worker: a large deck takes seconds. */
import { pause } from '../../../shared/async/pause.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import { isSupportedPicture, listOmissions, type Omission } from './editable/omissions.ts';
import type { ImportedObject } from './editable/overlayObjects.ts';
import { createSlideReader, openPptxPackage, type PptxPackage, type SlideReader } from './nalvePptxReader.ts';
import { withoutOrientation } from './package/photoOrientation.ts';
import { readText } from './package/pptxPackage.ts';
import { relationshipsPathOf, resolvePartTarget } from './package/relationships.ts';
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
      const page = importSlide(slide, size);
      const isShown = (object: ImportedObject) =>
        object.type !== 'imported-picture' || isSupportedPicture(archive.entries.get(object.mediaRef));
      const [objects, missing] = [page.objects.filter(isShown), page.objects.filter((object) => !isShown(object))];
      imported.pages.push({ ...page, objects });
      imported.omissions.push(
        ...listOmissions(slide, index + 1),
        ...(hasSpeakerNotes(archive, path) ? [{ slide: index + 1, kind: 'notes' as const }] : []),
        ...(hasComments(archive, path) ? [{ slide: index + 1, kind: 'comment' as const }] : []),
        ...missing.map(() => ({ slide: index + 1, kind: 'pictureFormat' as const })),
      );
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

/** Every slide that was shown in the notes view has a notes part, but usually without a text. */
function hasSpeakerNotes(archive: PptxPackage, slidePath: string): boolean {
  const notes = readRelatedPart(archive, slidePath, /Target="([^"]*notesSlide[^"]*)"/);
  // Fields contain the slide number or the date.
  const texts = notes ? notes.split('<a:fld').map((part, index) => (index ? part.split('</a:fld>')[1] : part)) : [];
  return texts.some((text) => text && /<a:t>\s*[^<\s]/.test(text));
}

/** Old and threaded comments have different formats, but both are in this folder. */
function hasComments(archive: PptxPackage, slidePath: string): boolean {
  return /<(\w+:)?cm[\s>]/.test(readRelatedPart(archive, slidePath, /Target="([^":]*comments\/[^"]*)"/) ?? '');
}

function readRelatedPart(archive: PptxPackage, slidePath: string, targetPattern: RegExp): string | null {
  const target = targetPattern.exec(readText(archive, relationshipsPathOf(slidePath)) ?? '')?.[1];
  return target ? readText(archive, resolvePartTarget(slidePath, target)) : null;
}

function pictureOf(object: ImportedObject): string[] {
  return object.type === 'imported-picture' ? [object.mediaRef] : [];
}
