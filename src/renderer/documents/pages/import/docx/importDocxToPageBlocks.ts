/** Reads the text, lists, tables and images of a Word file. */

import { codedError } from '../../../../../shared/errors/codedError.ts';
import type { XmlElement } from '../../../../../shared/office/xmlElements.ts';
import {
  type Relationships,
  readRelationships,
  resolvePartTarget,
} from '../../../presentation/package/relationships.ts';
import {
  entriesOfParagraph,
  type ImportedDocument,
  type ImportedEntry,
  type ListPlace,
  type Piece,
} from '../documentPieces.ts';
import { finishBlocks } from '../finishBlocks.ts';
import { createImageList, type OfficeArchive, xmlPartOf } from '../officeArchive.ts';
import { withListMarks } from '../tableBlock.ts';
import { attributeNamed, childNamed, elementNamed, localName } from '../xmlNames.ts';
import { type DocxNumbering, readDocxNumbering } from './docxNumbering.ts';
import { docxParagraphForm } from './docxParagraph.ts';
import { type DocxRuns, readDocxPieces } from './docxRuns.ts';
import { findDocxPageBreakSections } from './docxSections.ts';
import { isOn, readDocxStyles } from './docxStyles.ts';
import { docxTable } from './docxTable.ts';

const DOCUMENT = 'word/document.xml';

interface DocxContext extends DocxRuns {
  numbering: DocxNumbering;
  pageBreaks: ReadonlyMap<XmlElement, boolean>;
}

export async function importDocxToPageBlocks(archive: OfficeArchive): Promise<ImportedDocument> {
  const document = xmlPartOf(archive, DOCUMENT);
  if (!document) throw codedError('page_import_docx_invalid');
  const relationships: Relationships = readRelationshipsOf(archive);
  const { images, addImage } = createImageList(archive);
  const context: DocxContext = {
    styles: readDocxStyles(xmlPartOf(archive, 'word/styles.xml')),
    numbering: readDocxNumbering(xmlPartOf(archive, 'word/numbering.xml')),
    pageBreaks: findDocxPageBreakSections(document),
    sizeCounts: new Map(),
    fields: [],
    targetOf: (id) => relationships.get(id)?.target ?? null,
    addImage: (id) => addImage(resolvePartTarget(DOCUMENT, relationships.get(id)?.target ?? '')),
    readBody: (element) => entriesOf(element, context),
  };
  const entries = entriesOf(elementNamed(document, 'body'), context);
  return { blocks: finishBlocks(entries, context.sizeCounts), images };
}

function readRelationshipsOf(archive: OfficeArchive): Relationships {
  const root = xmlPartOf(archive, 'word/_rels/document.xml.rels');
  return root ? readRelationships(root) : new Map();
}

/** Reads the body, a text box or a table cell. */
function entriesOf(body: XmlElement | undefined, context: DocxContext): ImportedEntry[] {
  return (body?.children ?? []).flatMap((element) => {
    switch (localName(element)) {
      case 'p':
        return paragraphEntries(element, context);
      case 'tbl':
        return docxTable(element, (cell) => paragraphsOf(cell, context));
      case 'sdt':
        return entriesOf(childNamed(element, 'sdtContent'), context);
      case 'customXml':
      case 'ins':
      case 'moveTo':
        return entriesOf(element, context);
      default:
        return [];
    }
  });
}

function paragraphEntries(paragraph: XmlElement, context: DocxContext): ImportedEntry[] {
  const { properties, form, pieces } = readParagraph(paragraph, context);
  const section = childNamed(properties, 'sectPr');
  const pageStart = childNamed(properties, 'pageBreakBefore');
  const isLine = pieces.length === 0 && childNamed(properties, 'pBdr', 'bottom') !== undefined;
  const pageBreak: ImportedEntry = { block: { type: 'pageBreak' } };
  return [
    ...(pageStart && isOn(attributeNamed(pageStart, 'val')) ? [pageBreak] : []),
    ...(isLine ? [{ block: { type: 'divider' } }] : entriesOfParagraph(pieces, form)),
    ...(section && context.pageBreaks.get(section) ? [pageBreak] : []),
  ];
}

function readParagraph(paragraph: XmlElement, context: DocxContext) {
  const properties = childNamed(paragraph, 'pPr');
  const styles = context.styles.ofParagraph(attributeNamed(childNamed(properties, 'pStyle'), 'val'));
  const form = docxParagraphForm(properties, styles, context.numbering);
  const pieces = readDocxPieces(paragraph, context, { styles, isHeading: form.type === 'heading' });
  return { properties, form, pieces };
}

/** Returns the lines of a table cell. Nested tables become text. */
function paragraphsOf(cell: XmlElement, context: DocxContext): (readonly Piece[])[] {
  const paragraphs = cell.children.flatMap((element): { form: { list?: ListPlace }; pieces: readonly Piece[] }[] => {
    if (localName(element) === 'p') return [readParagraph(element, context)];
    const entries = entriesOf({ ...element, children: [element] }, context);
    return entries.length > 0 ? [{ form: {}, pieces: [{ kind: 'blocks', entries }] }] : [];
  });
  return withListMarks(paragraphs);
}
