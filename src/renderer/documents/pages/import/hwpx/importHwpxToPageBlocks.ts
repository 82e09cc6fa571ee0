/** Reads the text, lists, tables and images of a Hangul file. */
import type { XmlElement } from '../../../../../shared/office/xmlElements.ts';
import { PAGE_SPACING_PROP, serializePageSpacing } from '../../../../../shared/pages/pageSpacingContract.ts';
import {
  entriesOfParagraph,
  type ImportedDocument,
  type ImportedEntry,
  type ParagraphForm,
  type Piece,
} from '../documentPieces.ts';
import { finishBlocks } from '../finishBlocks.ts';
import { createImageList, type OfficeArchive } from '../officeArchive.ts';
import { withListMarks } from '../tableBlock.ts';
import { attributeNamed, childNamed, childrenNamed } from '../xmlNames.ts';
import { openHwpxPackage } from './hwpxPackage.ts';
import { type HwpxRuns, readHwpxPieces } from './hwpxRuns.ts';
import {
  classifyHwpxParagraph,
  type HwpxShapes,
  readHwpxFills,
  readHwpxShapes,
  readHwpxTextShapes,
} from './hwpxShapes.ts';

interface HwpxContext extends HwpxRuns {
  shapes: HwpxShapes;
}

export async function importHwpxToPageBlocks(archive: OfficeArchive): Promise<ImportedDocument> {
  const { header, sections, pathOf } = openHwpxPackage(archive);
  const { images, addImage } = createImageList(archive);
  const shapes = readHwpxShapes(header);
  const fills = readHwpxFills(header);
  const context: HwpxContext = {
    shapes,
    textShapes: readHwpxTextShapes(header),
    sizeCounts: new Map(),
    addImage: (itemId) => addImage(pathOf(itemId)),
    readBody: (element) => entriesOf(element, context),
    readCell(cell) {
      const paragraphs = childrenNamed(childNamed(cell, 'subList'), 'p');
      const shape = shapes.paraKinds.get(attributeNamed(paragraphs[0], 'paraPrIDRef'));
      const lines = paragraphs.map((paragraph) => ({
        form: formOf(paragraph, shapes),
        pieces: readHwpxPieces(paragraph, context),
      }));
      return {
        paragraphs: withListMarks(lines),
        alignment: shape?.alignment,
        backgroundColor: fills.get(attributeNamed(cell, 'borderFillIDRef')) ?? null,
      };
    },
  };
  const entries = sections.flatMap((section, index) => [
    ...(index > 0 ? [{ block: { type: 'pageBreak' } }] : []),
    ...entriesOf(section, context),
  ]);
  return { blocks: finishBlocks(entries, context.sizeCounts), images };
}

function entriesOf(parent: XmlElement, context: HwpxContext): ImportedEntry[] {
  return childrenNamed(parent, 'p').flatMap((paragraph, index) => {
    const pieces: Piece[] = readHwpxPieces(paragraph, context);
    const entries = entriesOfParagraph(pieces, formOf(paragraph, context.shapes));
    const shape = context.shapes.paraKinds.get(attributeNamed(paragraph, 'paraPrIDRef'));
    const startsPage = index > 0 && (attributeNamed(paragraph, 'pageBreak') === '1' || shape?.startsPage === true);
    return startsPage ? [{ block: { type: 'pageBreak' } }, ...entries] : entries;
  });
}

function formOf(paragraph: XmlElement, shapes: HwpxShapes): ParagraphForm {
  const kind = classifyHwpxParagraph(paragraph, shapes);
  // Lists use the indents of the page.
  const spacing = serializePageSpacing(kind.kind === 'list' ? { ...kind.spacing, left: 0, first: 0 } : kind.spacing);
  const alignment = kind.kind === 'list' ? undefined : kind.alignment;
  const props = { ...(spacing && { [PAGE_SPACING_PROP]: spacing }), ...(alignment && { textAlignment: alignment }) };
  if (kind.kind === 'heading') return { type: 'heading', props: { ...props, level: Math.min(3, kind.level) } };
  if (kind.kind === 'paragraph') return { type: 'paragraph', props };
  const { listId = '', headingLevel = 0 } = shapes.paraKinds.get(attributeNamed(paragraph, 'paraPrIDRef')) ?? {};
  return {
    type: kind.ordered ? 'numberedListItem' : 'bulletListItem',
    props,
    list: { key: `${kind.ordered} ${listId}`, level: headingLevel, isOrdered: kind.ordered },
  };
}
