/** Reads the text, lists, tables and images of a Word file. */

import { codedError } from '../../../../../shared/errors/codedError.ts';
import type { XmlElement } from '../../../../../shared/office/xmlElements.ts';
import {
  type Relationships,
  readRelationships,
  relationshipsPathOf,
  resolvePartTarget,
} from '../../../presentation/package/relationships.ts';
import {
  entriesOfParagraph,
  type ImportedDocument,
  type ImportedEntry,
  type OmissionKind,
  type ParagraphForm,
  type Piece,
} from '../documentPieces.ts';
import { finishBlocks, withNotes } from '../finishBlocks.ts';
import { createImageList, type OfficeArchive, soundXmlPartOf, xmlPartOf } from '../officeArchive.ts';
import { type CellText, cellTextOf } from '../tableBlock.ts';
import {
  attributeNamed,
  childNamed,
  childrenNamed,
  elementNamed,
  elementsNamed,
  localName,
  textIn,
} from '../xmlNames.ts';
import { createDocxListPlaces, type NextListPlace } from './docxListPlaces.ts';
import { createDocxNotes } from './docxNotes.ts';
import { docxParagraphForm, isDeletedParagraph } from './docxParagraph.ts';
import { type DocxRuns, readDocxPieces } from './docxRuns.ts';
import { findDocxPageBreakSections } from './docxSections.ts';
import { isOn, readDocxStyles } from './docxStyles.ts';
import { docxTable } from './docxTable.ts';

const DOCUMENT = 'word/document.xml';

interface DocxContext extends DocxRuns {
  nextListPlace: NextListPlace;
  pageBreaks: ReadonlyMap<XmlElement, boolean>;
}

export async function importDocxToPageBlocks(archive: OfficeArchive): Promise<ImportedDocument> {
  const document = xmlPartOf(archive, DOCUMENT);
  if (!document) throw codedError('page_import_docx_invalid');
  const { images, addImage } = createImageList(archive);
  const notes = createDocxNotes();
  const omissions: OmissionKind[] = [];
  const shared = {
    styles: readDocxStyles(xmlPartOf(archive, 'word/styles.xml')),
    nextListPlace: createDocxListPlaces(xmlPartOf(archive, 'word/numbering.xml')),
    pageBreaks: findDocxPageBreakSections(document),
    sizeCounts: new Map(),
    markOfNote: notes.markOf,
    omit: (kind: OmissionKind) => void omissions.push(kind),
  };
  /** Each part of the file has its own links and images. */
  function contextOf(part: string): DocxContext {
    const relationships = relationshipsOf(archive, part);
    const context: DocxContext = {
      ...shared,
      ownMark: '',
      fields: [],
      targetOf: (id) => relationships.get(id)?.target ?? null,
      addImage: (id) => addImage(resolvePartTarget(part, relationships.get(id)?.target ?? '')),
      readBody: (element) => entriesOf(element, context),
    };
    return context;
  }

  const entries = entriesOf(elementNamed(document, 'body'), contextOf(DOCUMENT));
  const noteEntries = (['footnote', 'endnote'] as const).flatMap((kind) => {
    const part = `word/${kind}s.xml`;
    const elements = childrenNamed(soundXmlPartOf(archive, part), kind);
    const texts = new Map(elements.map((note) => [attributeNamed(note, 'id'), note]));
    const context = contextOf(part);
    return notes.ofKind(kind).flatMap(({ id, mark }) => {
      context.ownMark = mark;
      return entriesOf(texts.get(id), context);
    });
  });
  if (hasHeaderOrFooter(archive)) omissions.push('headerFooter');
  return { blocks: finishBlocks(withNotes(entries, noteEntries), shared.sizeCounts), images, omissions };
}

function relationshipsOf(archive: OfficeArchive, part: string): Relationships {
  const root = (part === DOCUMENT ? xmlPartOf : soundXmlPartOf)(archive, relationshipsPathOf(part));
  return root ? readRelationships(root) : new Map();
}

/** Ignores those that only contain page numbers. */
function hasHeaderOrFooter(archive: OfficeArchive): boolean {
  const parts = [...archive.keys()].filter((path) => /^word\/(header|footer)\d*\.xml$/.test(path));
  return parts.some((part) => {
    const root = soundXmlPartOf(archive, part);
    const text = elementsNamed(root, 't').map(textIn).join('');
    return /\p{L}/u.test(text) || elementNamed(root, 'blip') !== undefined;
  });
}

/** Reads the body, a text box or a table cell. */
function entriesOf(body: XmlElement | undefined, context: DocxContext): ImportedEntry[] {
  return (body?.children ?? []).flatMap((element) => {
    switch (localName(element)) {
      case 'p':
        return isDeletedParagraph(element) ? [] : paragraphEntries(element, context);
      case 'tbl':
        return docxTable(element, {
          readText: (cell) => textOfCell(cell, context),
          stylesOf: context.styles.ofTable,
        });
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

/** In a cell, headings have the look of their style, because it can only contain plain text. */
function readParagraph(paragraph: XmlElement, context: DocxContext, isInCell = false) {
  const properties = childNamed(paragraph, 'pPr');
  const styles = context.styles.ofParagraph(attributeNamed(childNamed(properties, 'pStyle'), 'val'));
  const form = docxParagraphForm(properties, styles, context.nextListPlace(properties, styles));
  const pieces = readDocxPieces(paragraph, context, { styles, isHeading: form.type === 'heading' && !isInCell });
  return { properties, form, pieces };
}

/** Nested tables become text. */
function textOfCell(cell: XmlElement, context: DocxContext): CellText {
  return cellTextOf(
    cell.children.flatMap((element): { form: Pick<ParagraphForm, 'list' | 'props'>; pieces: readonly Piece[] }[] => {
      if (localName(element) === 'p') {
        return isDeletedParagraph(element) ? [] : [readParagraph(element, context, true)];
      }
      const entries = entriesOf({ ...element, children: [element] }, context);
      return entries.length > 0 ? [{ form: { props: {} }, pieces: [{ kind: 'blocks', entries }] }] : [];
    }),
  );
}
