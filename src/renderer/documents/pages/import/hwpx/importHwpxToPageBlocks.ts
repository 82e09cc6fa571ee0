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
  readHwpxCellLooks,
  readHwpxShapes,
  readHwpxTextShapes,
} from './hwpxShapes.ts';

interface HwpxContext extends HwpxRuns {
  shapes: HwpxShapes;
  nextListPlace: NextHwpxListPlace;
  /** The id of the numbering that the headings of the current section have. */
  outline: string | undefined;
}

export async function importHwpxToPageBlocks(archive: OfficeArchive): Promise<ImportedDocument> {
  const { header, sections, pathOf } = openHwpxPackage(archive);
  const { images, addImage } = createImageList(archive);
  const omissions: OmissionKind[] = [];
  const cellLooks = readHwpxCellLooks(header);
  const context: HwpxContext = {
    shapes: readHwpxShapes(header),
    textShapes: readHwpxTextShapes(header),
    nextListPlace: createHwpxListPlaces(header),
    outline: undefined,
    sizeCounts: new Map(),
    notes: { footNote: [], endNote: [] },
    ownMark: '',
    omit: (kind) => void omissions.push(kind),
    addImage: (itemId, view) => addImage(pathOf(itemId), view),
    readBody: (element) => entriesOf(element, context),
    readCell: (cell) => ({
      ...cellTextOf(
        childrenNamed(childNamed(cell, 'subList'), 'p').map((paragraph) => readParagraph(paragraph, context)),
      ),
      ...(cellLooks.get(attributeNamed(cell, 'borderFillIDRef')) ?? { backgroundColor: null, borders: '----' }),
    }),
  };
  const entries = sections.flatMap((section, index) => {
    context.outline = attributeNamed(elementNamed(section, 'secPr'), 'outlineShapeIDRef');
    return [...(index > 0 ? [{ block: { type: 'pageBreak' } }] : []), ...entriesOf(section, context)];
  });
  const notes = (['footNote', 'endNote'] as const).flatMap((kind) =>
    context.notes[kind].flatMap((note, index) => {
      context.ownMark = hwpxNoteMark(kind, index + 1);
      return entriesOf(childNamed(note, 'subList'), context);
    }),
  );
  return { blocks: finishBlocks(withNotes(entries, notes), context.sizeCounts), images, omissions };
}

function entriesOf(parent: XmlElement | undefined, context: HwpxContext): ImportedEntry[] {
  return childrenNamed(parent, 'p').flatMap((paragraph, index) => {
    const { form, pieces } = readParagraph(paragraph, context);
    const entries = entriesOfParagraph(pieces, form);
    const shape = context.shapes.paraKinds.get(attributeNamed(paragraph, 'paraPrIDRef'));
    const startsPage = index > 0 && (attributeNamed(paragraph, 'pageBreak') === '1' || shape?.startsPage === true);
    return startsPage ? [{ block: { type: 'pageBreak' } }, ...entries] : entries;
  });
}

function readParagraph(paragraph: XmlElement, context: HwpxContext): { form: ParagraphForm; pieces: Piece[] } {
  // Read the number first, because the paragraph can contain tables with numbered paragraphs.
  const form = formOf(paragraph, context);
  return { form, pieces: readHwpxPieces(paragraph, context) };
}

function formOf(paragraph: XmlElement, { shapes, nextListPlace, outline }: HwpxContext): ParagraphForm {
  const kind = classifyHwpxParagraph(paragraph, shapes);
  const list = nextListPlace(shapes.paraKinds.get(attributeNamed(paragraph, 'paraPrIDRef')), outline);
  const isList = kind.kind === 'list' && list !== undefined;
  // Lists use the indents of the page.
  const spacing = serializePageSpacing(isList ? { ...kind.spacing, left: 0, first: 0 } : kind.spacing);
  const alignment = kind.kind === 'list' ? undefined : kind.alignment;
  const props = { ...(spacing && { [PAGE_SPACING_PROP]: spacing }), ...(alignment && { textAlignment: alignment }) };
  if (kind.kind === 'heading') {
    return { type: 'heading', props: { ...props, level: Math.min(3, kind.level) }, ...(list && { list }) };
  }
  if (!isList) return { type: 'paragraph', props };
  return { type: list.number ? 'numberedListItem' : 'bulletListItem', props, list };
}
