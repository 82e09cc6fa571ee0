/** Reads the text, lists, tables and images of a Word file. */

import { codedError } from '../../../../../shared/errors/codedError.ts';
import { attributesOf, type XmlElement } from '../../../../../shared/office/xmlElements.ts';
import {
  type Relationships,
  readRelationships,
  relationshipOfType,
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
  tabText,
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
import { firstWith, isOn, readDocxStyles } from './docxStyles.ts';
import { docxTable } from './docxTable.ts';

/**
 * The state for reading one part of the file. Styles, list places, page breaks, size counts and
 * omissions are the same objects in all contexts, while `ownMark`, `fields` and the lookups by
 * relationship id belong to a single part.
 */
interface DocxContext extends DocxRuns {
  nextListPlace: NextListPlace;
  /**
   * The keys are the `sectPr` elements themselves, so a lookup only succeeds with elements of the
   * same parsed document from which the map was built.
   */
  pageBreaks: ReadonlyMap<XmlElement, boolean>;
}

/**
 * Reads the body first and the notes after it, because `notes` hands out marks through
 * `markOfNote` during reading and is asked for its list only afterwards. Only a missing main part
 * stops the import here with an error code.
 */
export async function importDocxToPageBlocks(archive: OfficeArchive): Promise<ImportedDocument> {
  const main = partPathOf(archive, { name: 'document', type: 'officeDocument', owner: '' });
  const document = xmlPartOf(archive, main);
  if (!document) throw codedError('page_import_docx_invalid');
  const pathOf = (name: string) => partPathOf(archive, { name, type: name, owner: main });
  const { images, addImage } = createImageList(archive);
  const notes = createDocxNotes();
  const omissions: OmissionKind[] = [];
  // Each context gets a shallow copy of this object, so all parts add to the same `sizeCounts` and
  // continue the same list places.
  const shared = {
    styles: readDocxStyles(xmlPartOf(archive, pathOf('styles'))),
    nextListPlace: createDocxListPlaces(xmlPartOf(archive, pathOf('numbering'))),
    pageBreaks: findDocxPageBreakSections(document),
    sizeCounts: new Map(),
    markOfNote: notes.markOf,
    omit: (kind: OmissionKind) => void omissions.push(kind),
  };
  /** Each part of the file has its own links and images. */
  function contextOf(part: string): DocxContext {
    const relationships = relationshipsOf(archive, part, part === main ? xmlPartOf : soundXmlPartOf);
    const context: DocxContext = {
      ...shared,
      ownMark: '',
      fields: [],
      targetOf: (id) => relationships.get(id)?.target ?? null,
      // Targets are relative to the part that names them: in "word/document.xml",
      // "media/image1.png" means "word/media/image1.png". The same id can mean another image in
      // the footnotes.
      addImage: (id, view) => addImage(resolvePartTarget(part, relationships.get(id)?.target ?? ''), view),
      // Nested content, such as a text box, is read with this same context and therefore shares
      // its open fields and its mark.
      readBody: (element) => entriesOf(element, context),
    };
    return context;
  }

  const entries = entriesOf(elementNamed(document, 'body'), contextOf(main));
  const noteEntries = (['footnote', 'endnote'] as const).flatMap((kind) => {
    const part = pathOf(`${kind}s`);
    const elements = childrenNamed(soundXmlPartOf(archive, part), kind);
    // Looked up by id, because the notes are added in the order of `notes.ofKind`, not in that of
    // the file. If an id occurs twice, the last note wins.
    const texts = new Map(elements.map((note) => [attributeNamed(note, 'id'), note]));
    const context = contextOf(part);
    return notes.ofKind(kind).flatMap(({ id, mark }) => {
      // All notes of a kind share one context, so the mark must be set before each note is read. A
      // mark without a note in the file gives no entries.
      context.ownMark = mark;
      return entriesOf(texts.get(id), context);
    });
  });
  if (hasHeaderOrFooter(archive)) omissions.push('headerFooter');
  // The sizes must be complete before `finishBlocks` runs, because it takes the most frequent one
  // as the size of the body text and compares possible headings with it.
  return { blocks: finishBlocks(withNotes(entries, noteEntries), shared.sizeCounts), images, omissions };
}

/** Some programs use other names than "word/document.xml", for example "word/document2.xml". */
function partPathOf(archive: OfficeArchive, { name, type, owner }: { name: string; type: string; owner: string }) {
  const standard = `word/${name}.xml`;
  if (archive.has(standard)) return standard;
  // Relationship types end in a name such as "/styles", so the part is found under whatever path
  // the owner gives it. For the main part, name and type differ: "document" and "officeDocument".
  return resolvePartTarget(owner, relationshipOfType(relationshipsOf(archive, owner), `/${type}`)?.target ?? '');
}

function relationshipsOf(archive: OfficeArchive, part: string, read = soundXmlPartOf): Relationships {
  const root = read(archive, relationshipsPathOf(part));
  // A part without relationships gets an empty map, so that lookups find nothing instead of
  // failing.
  return root ? readRelationships(root) : new Map();
}

/** Ignores those that only contain page numbers. */
function hasHeaderOrFooter(archive: OfficeArchive): boolean {
  const parts = [...archive.keys()].filter((path) => /^word\/(header|footer)\d*\.xml$/.test(path));
  return parts.some((part) => {
    const root = soundXmlPartOf(archive, part);
    const text = elementsNamed(root, 't').map(textIn).join('');
    // A letter of any script counts: "- 3 -" is ignored, but "Page 3" is reported. A picture
    // counts even without text.
    return /\p{L}/u.test(text) || elementNamed(root, 'blip') !== undefined;
  });
}

/** Reads the body, a text box or a table cell. */
function entriesOf(body: XmlElement | undefined, context: DocxContext): ImportedEntry[] {
  // For the first child, `all[index - 1]` is undefined, so an empty paragraph at the start is
  // never taken for the end of a table.
  return (body?.children ?? []).flatMap((element, index, all) => {
    switch (localName(element)) {
      case 'p':
        if (isDeletedParagraph(element) || isTableEnd(element, all[index - 1])) return [];
        return paragraphEntries(element, context);
      case 'tbl':
        return docxTable(element, {
          // The table calls back for the text of each cell, which is read with the context of the
          // surrounding text.
          readText: (cell, styles) => textOfCell(cell, context, styles),
          stylesOf: context.styles.ofTable,
        });
      case 'sdt':
        return entriesOf(childNamed(element, 'sdtContent'), context);
      case 'customXml':
      case 'ins':
      // `moveFrom` and `del` have no case of their own and give nothing, so moved text appears
      // once, at its new place.
      case 'moveTo':
        return entriesOf(element, context);
      case 'altChunk':
        // Another document, for example a web page, that Word adds to the text when it opens the file.
        context.omit('object');
        return [];
      default:
        return [];
    }
  });
}

/**
 * Our exports write an empty paragraph after each table, because Word would join two tables. Pages don't need it. The
 * empty lines of a user have attributes.
 */
function isTableEnd(paragraph: XmlElement, before: XmlElement | undefined): boolean {
  const isBare = paragraph.children.length === 0 && attributesOf(paragraph).length === 0;
  return isBare && before !== undefined && localName(before) === 'tbl';
}

function paragraphEntries(paragraph: XmlElement, context: DocxContext): ImportedEntry[] {
  const { properties, form, pieces } = readParagraph(paragraph, context);
  // Word stores the properties of a section in its last paragraph, which is why this break follows
  // the text, while that of `pageBreakBefore` precedes it.
  const section = childNamed(properties, 'sectPr');
  const pageStart = childNamed(properties, 'pageBreakBefore');
  // An empty paragraph with a bottom border is a horizontal line. Only the paragraph's own border
  // counts here, not one from its style.
  const isLine = pieces.length === 0 && childNamed(properties, 'pBdr', 'bottom') !== undefined;
  const pageBreak: ImportedEntry = { block: { type: 'pageBreak' } };
  return [
    ...(pageStart && isOn(attributeNamed(pageStart, 'val')) ? [pageBreak] : []),
    ...(isLine ? [{ block: { type: 'divider' } }] : entriesOfParagraph(pieces, form)),
    ...(section && context.pageBreaks.get(section) ? [pageBreak] : []),
  ];
}

/**
 * `cellStyles` are those of the table, for a paragraph in a cell. There, headings have the look of their style, because
 * a cell can only contain plain text.
 */
function readParagraph(paragraph: XmlElement, context: DocxContext, cellStyles?: readonly XmlElement[]) {
  const properties = childNamed(paragraph, 'pPr');
  const own = context.styles.ofParagraph(attributeNamed(childNamed(properties, 'pStyle'), 'val'));
  // The order is the priority: the styles of the paragraph come before those of the table.
  const styles = cellStyles ? [...own, ...cellStyles] : own;
  // Every paragraph that is read passes here once, in reading order. Another call for the same
  // paragraph could count it twice in its list.
  const form = docxParagraphForm(properties, styles, context.nextListPlace(properties, own));
  // The command of a field ends in its paragraph, except in damaged files, whose text would be missing.
  context.fields = context.fields.filter(({ isShown }) => isShown);
  const pieces = readDocxPieces(paragraph, context, { styles, isHeading: form.type === 'heading' && !cellStyles });
  const tabs = firstWith([properties, ...styles.map((style) => childNamed(style, 'pPr'))], 'tabs');
  // A "clear" entry removes an inherited tab stop, so it must not take a place in the count of
  // stops.
  const stops = childrenNamed(tabs, 'tab').filter((tab) => attributeNamed(tab, 'val') !== 'clear');
  // The file contains floating images before the text over which they lie, for example a seal over a name.
  const inOrder = pieces.toSorted((one, other) => Number(isFloating(one)) - Number(isFloating(other)));
  // The sort is stable and moves only floating pictures, so the tabs still meet their stops in the
  // original order.
  return { properties, form, pieces: withTabLines(inOrder, stops) };
}

function isFloating(piece: Piece): boolean {
  return piece.kind === 'picture' && piece.isFloating;
}

/**
 * Pairs tabs with stops by counting, not by measuring: the second tab of a line uses the second
 * stop. If only that stop has an underscore leader, the first tab stays without a line. Tabs
 * beyond the last stop have none either, and a line break starts the count again.
 */
function withTabLines(pieces: readonly Piece[], stops: readonly XmlElement[]): Piece[] {
  let index = 0;
  return pieces.map((piece) => {
    if (piece.kind !== 'text') return piece;
    if (piece.text === '\n') index = 0;
    if (piece.text !== '\t') return piece;
    const hasLine = attributeNamed(stops[index], 'leader') === 'underscore';
    index += 1;
    return { ...piece, text: tabText({ hasLine, isUnderlined: piece.styles.underline }) };
  });
}

/** Nested tables become text. */
function textOfCell(cell: XmlElement, context: DocxContext, styles: readonly XmlElement[]): CellText {
  return cellTextOf(
    cell.children.flatMap((element): { form: Pick<ParagraphForm, 'list' | 'props'>; pieces: readonly Piece[] }[] => {
      if (localName(element) === 'p') {
        // Paragraphs of a cell skip `paragraphEntries`, so they produce no page breaks or
        // dividers.
        return isDeletedParagraph(element) ? [] : [readParagraph(element, context, styles)];
      }
      // The copy of the cell has this element as its only child, so `entriesOf` can treat it like
      // a body. Elements without content, such as `tcPr`, give no entries and are dropped below.
      const entries = entriesOf({ ...element, children: [element] }, context);
      return entries.length > 0 ? [{ form: { props: {} }, pieces: [{ kind: 'blocks', entries }] }] : [];
    }),
  );
}
