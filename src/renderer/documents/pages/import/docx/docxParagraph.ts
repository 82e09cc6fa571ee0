/**
 * Detects whether a paragraph of a Word file is a heading, a list item, a quote or plain text, and reads its spacing.
 */
import type { XmlElement } from '../../../../../shared/office/xmlElements.ts';
import { PAGE_SPACING_PROP, serializePageSpacing } from '../../../../../shared/pages/pageSpacingContract.ts';
import type { ListPlace, ParagraphForm } from '../documentPieces.ts';
import { pageColorName } from '../pageColors.ts';
import { attributeNamed, childNamed, numberNamed } from '../xmlNames.ts';
import { firstWith } from './docxStyles.ts';

const TWIPS_PER_POINT = 20;
/** Word uses 240 units for a single line, which is about 1.2 times the font size. */
const LINE_UNITS = 240 / 1.2;
/** Outline level 9 means body text. */
const BODY_LEVEL = 9;
const ALIGNMENTS: Readonly<Record<string, string>> = {
  center: 'center',
  right: 'right',
  end: 'right',
  both: 'justify',
  distribute: 'justify',
};

/** `styles` contains the style of the paragraph and those on which it is based. */
export function docxParagraphForm(
  own: XmlElement | undefined,
  styles: readonly XmlElement[],
  list: ListPlace | undefined,
): ParagraphForm {
  const properties = [own, ...styles.map((style) => childNamed(style, 'pPr'))];
  const alignment = docxAlignment(properties);
  const background = pageColorName(attributeNamed(firstWith(properties, 'shd'), 'fill'));
  const level = headingLevelOf(properties, styles);
  const spacing = spacingOf(own, list !== undefined && level === 0);
  const props = {
    ...(alignment && { textAlignment: alignment }),
    ...(background && { backgroundColor: background }),
    ...(spacing && { [PAGE_SPACING_PROP]: spacing }),
  };
  if (level > 0) return { type: 'heading', props: { ...props, level: Math.min(3, level) }, ...(list && { list }) };
  if (list) return { type: list.number ? 'numberedListItem' : 'bulletListItem', props, list };
  return { type: styles.some((style) => /quote|인용/i.test(nameOf(style))) ? 'quote' : 'paragraph', props };
}

/** With change tracking, the file still contains deleted paragraphs. They must not count in a numbered list. */
export function isDeletedParagraph(paragraph: XmlElement): boolean {
  const mark = childNamed(paragraph, 'pPr', 'rPr');
  const isDeleted = childNamed(mark, 'del') ?? childNamed(mark, 'moveFrom');
  const isEmpty = paragraph.children.every(({ children, name }) => children.length === 0 || GONE.test(name));
  return isDeleted !== undefined && isEmpty;
}

const GONE = /(?:^|:)(?:pPr|del|moveFrom)$/;

function docxAlignment(properties: readonly (XmlElement | undefined)[]): string | undefined {
  return ALIGNMENTS[attributeNamed(firstWith(properties, 'jc'), 'val') ?? ''];
}

/** Returns 0 for plain text. */
function headingLevelOf(properties: readonly (XmlElement | undefined)[], styles: readonly XmlElement[]): number {
  const outline = firstWith(properties, 'outlineLvl');
  if (outline && numberNamed(outline, 'val') < BODY_LEVEL) return numberNamed(outline, 'val') + 1;
  for (const name of styles.map(nameOf)) {
    const level = /^(?:heading|제목)\s*(\d)$/i.exec(name)?.[1];
    if (level) return Number(level);
    if (/^(title|제목)$/i.test(name)) return 1;
  }
  return 0;
}

function nameOf(style: XmlElement): string {
  return attributeNamed(childNamed(style, 'name'), 'val') ?? '';
}

/** Reads only the paragraph's own spacing, because that of the styles is part of Word's design. */
function spacingOf(own: XmlElement | undefined, isListItem: boolean): string {
  const spacing = childNamed(own, 'spacing');
  const indents = isListItem ? undefined : childNamed(own, 'ind');
  const points = (element: XmlElement | undefined, name: string) => numberNamed(element, name) / TWIPS_PER_POINT;
  const isAutomatic = (name: string) => attributeNamed(spacing, `${name}Autospacing`) === '1';
  const isMultiple = (attributeNamed(spacing, 'lineRule') ?? 'auto') === 'auto';
  const left = points(indents, 'left') || points(indents, 'start');
  return serializePageSpacing({
    line: isMultiple ? Math.round((numberNamed(spacing, 'line') / LINE_UNITS) * 20) / 20 : null,
    before: isAutomatic('before') ? 0 : points(spacing, 'before'),
    after: isAutomatic('after') ? 0 : points(spacing, 'after'),
    left,
    first: points(indents, 'firstLine') - points(indents, 'hanging'),
  });
}
