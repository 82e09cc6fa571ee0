/** Reads the text, lists, tables and images of a Hangul file. */
import type { XmlElement } from '../../../../../shared/office/xmlElements.ts';
import { PAGE_SPACING_PROP, serializePageSpacing } from '../../../../../shared/pages/pageSpacingContract.ts';
import {
  entriesOfParagraph,
  type ImportedDocument,
  type ImportedEntry,
  type OmissionKind,
  type ParagraphForm,
  type Piece,
} from '../documentPieces.ts';
import { finishBlocks, withNotes } from '../finishBlocks.ts';
import { createImageList, type OfficeArchive } from '../officeArchive.ts';
import { cellTextOf } from '../tableBlock.ts';
import { attributeNamed, childNamed, childrenNamed, elementNamed } from '../xmlNames.ts';
import { createHwpxListPlaces, type NextHwpxListPlace } from './hwpxLists.ts';
import { openHwpxPackage } from './hwpxPackage.ts';
import { type HwpxRuns, hwpxNoteMark, readHwpxPieces } from './hwpxRuns.ts';
import {
  classifyHwpxParagraph,
  type HwpxShapes,
  readHwpxBorderLooks,
  readHwpxShapes,
  readHwpxTextShapes,
} from './hwpxShapes.ts';

/** The lines of a paragraph, one letter for each side: top, right, bottom, left. */
const LINE_BELOW = 'nn-n';
/**
 * Matches a line at the left side alone, of any kind, as in "nnn-" or "nnnt". Such a paragraph
 * becomes a quote.
 */
const BAR_AT_START = /^nnn[^n]$/;

/**
 * Adds what is needed to classify and number paragraphs to what the runs need. `outline` and
 * `ownMark` change during the import, so sections and notes must be read one after the other.
 */
interface HwpxContext extends HwpxRuns {
  shapes: HwpxShapes;
  nextListPlace: NextHwpxListPlace;
  /** The id of the numbering that the headings of the current section have. */
  outline: string | undefined;
  borderLooks: ReturnType<typeof readHwpxBorderLooks>;
}

/**
 * Reads all sections first and the notes afterwards, because the sections fill the lists of notes.
 * The blocks are finished last, when the sizes of all text have been counted.
 */
export async function importHwpxToPageBlocks(archive: OfficeArchive): Promise<ImportedDocument> {
  const { header, sections, pathOf } = openHwpxPackage(archive);
  const { images, addImage } = createImageList(archive);
  const omissions: OmissionKind[] = [];
  const borderLooks = readHwpxBorderLooks(header);
  // The functions below use `context` itself. That works because they are called only after it has
  // been created.
  const context: HwpxContext = {
    shapes: readHwpxShapes(header),
    textShapes: readHwpxTextShapes(header),
    nextListPlace: createHwpxListPlaces(header),
    outline: undefined,
    borderLooks,
    sizeCounts: new Map(),
    notes: { footNote: [], endNote: [] },
    ownMark: '',
    omit: (kind) => void omissions.push(kind),
    addImage: (itemId, view) => addImage(pathOf(itemId), view),
    readBody: (element) => entriesOf(element, context),
    // A cell with an unknown border id gets four plain lines and no background.
    readCell: (cell) => ({
      ...cellTextOf(
        childrenNamed(childNamed(cell, 'subList'), 'p').map((paragraph) => readParagraph(paragraph, context)),
      ),
      ...(borderLooks.get(attributeNamed(cell, 'borderFillIDRef')) ?? { backgroundColor: null, borders: '----' }),
    }),
  };
  const entries = sections.flatMap((section, index) => {
    // Must be set before the paragraphs of the section are read, since `formOf` uses it to number
    // the headings.
    context.outline = attributeNamed(elementNamed(section, 'secPr'), 'outlineShapeIDRef');
    // Each section after the first starts on a new page.
    return [...(index > 0 ? [{ block: { type: 'pageBreak' } }] : []), ...entriesOf(section, context)];
  });
  const notes = (['footNote', 'endNote'] as const).flatMap((kind) =>
    context.notes[kind].flatMap((note, index) => {
      // Set before the note is read, so that the number inside the note shows the same mark as the
      // text. Footnotes come first, then endnotes, each counted from 1.
      context.ownMark = hwpxNoteMark(kind, index + 1);
      return entriesOf(childNamed(note, 'subList'), context);
    }),
  );
  return { blocks: finishBlocks(withNotes(entries, notes), context.sizeCounts), images, omissions };
}

/**
 * Reads the direct paragraphs of a section, note, caption or text box. A missing parent gives no
 * entries.
 */
function entriesOf(parent: XmlElement | undefined, context: HwpxContext): ImportedEntry[] {
  return childrenNamed(parent, 'p').flatMap((paragraph, index) => {
    const { form, pieces } = readParagraph(paragraph, context);
    const shape = context.shapes.paraKinds.get(attributeNamed(paragraph, 'paraPrIDRef'));
    // An empty paragraph with just a line below was used to draw that line. With any piece in it,
    // it stays a paragraph.
    const isLine = pieces.length === 0 && context.borderLooks.get(shape?.borderId)?.borders === LINE_BELOW;
    const entries = isLine ? [{ block: { type: 'divider' } }] : entriesOfParagraph(pieces, form);
    // The first paragraph never adds a page break. A section already gets one in front of it, and
    // a second would leave an empty page.
    const startsPage = index > 0 && (attributeNamed(paragraph, 'pageBreak') === '1' || shape?.startsPage === true);
    return startsPage ? [{ block: { type: 'pageBreak' } }, ...entries] : entries;
  });
}

function readParagraph(paragraph: XmlElement, context: HwpxContext): { form: ParagraphForm; pieces: Piece[] } {
  // Read the number first, because the paragraph can contain tables with numbered paragraphs.
  const form = formOf(paragraph, context);
  return { form, pieces: readHwpxPieces(paragraph, context) };
}

/**
 * Call it once for each paragraph and in the order of the text, because asking for the list place
 * moves the numbering on.
 */
function formOf(paragraph: XmlElement, context: HwpxContext): ParagraphForm {
  const { shapes, nextListPlace, outline, borderLooks } = context;
  const kind = classifyHwpxParagraph(paragraph, shapes);
  const shape = shapes.paraKinds.get(attributeNamed(paragraph, 'paraPrIDRef'));
  // Asked for headings too, as they can have numbers like 제1조.
  const list = nextListPlace(shape, outline);
  const isList = kind.kind === 'list' && list !== undefined;
  // Lists use the indents of the page.
  const spacing = serializePageSpacing(isList ? { ...kind.spacing, left: 0, first: 0 } : kind.spacing);
  const alignment = kind.kind === 'list' ? undefined : kind.alignment;
  const props = { ...(spacing && { [PAGE_SPACING_PROP]: spacing }), ...(alignment && { textAlignment: alignment }) };
  if (kind.kind === 'heading') {
    // Pages get at most heading level 3, so levels 4 and deeper are shown as 3.
    return { type: 'heading', props: { ...props, level: Math.min(3, kind.level) }, ...(list && { list }) };
  }
  const isQuote = BAR_AT_START.test(borderLooks.get(shape?.borderId)?.borders ?? '');
  // A paragraph with a list format but no place in a list ends up here as well and keeps its own
  // indents.
  if (!isList) return { type: isQuote ? 'quote' : 'paragraph', props };
  return { type: list.number ? 'numberedListItem' : 'bulletListItem', props, list };
}
