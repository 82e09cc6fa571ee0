/** Reads the paragraph and character formats of a Hangul file. Paragraphs refer to them by id. */
import type { XmlElement } from '../../../../../shared/office/xmlElements.ts';
import type { TextStyles } from '../documentPieces.ts';
import { cellColor, pageColorName } from '../pageColors.ts';
import { attributeNamed, childNamed, elementNamed, elementsNamed, localName, numberNamed } from '../xmlNames.ts';

/** In points, except for `line`, which is a multiple of the font size. */
export interface HwpxParagraphSpacing {
  /**
   * Null if the spacing isn't a percentage, for example a fixed height, or if the percentage isn't
   * above 0.
   */
  line: number | null;
  before: number;
  after: number;
  /**
   * Includes the width of a hanging indent, so it is where the second and later lines start.
   */
  left: number;
  /** Negative for a hanging indent. */
  first: number;
}

/**
 * All parts are optional, because a paragraph can refer to a format that doesn't exist and is then
 * classified with an empty one.
 */
export interface HwpxParagraphShape {
  /**
   * Only "center" or "right". Other alignments stay undefined and leave the choice to the page.
   */
  alignment?: string | undefined;
  spacing?: HwpxParagraphSpacing;
  /**
   * `OUTLINE` makes a heading, `NUMBER` and `BULLET` make a list. Any other value counts as plain
   * text.
   */
  headingType?: string;
  /** Starts at 0. */
  headingLevel?: number;
  /** The id of the numbering or bullet. */
  listId?: string;
  startsPage?: boolean;
  /** The id of its lines and background. */
  borderId?: string | undefined;
}

/**
 * Both maps are keyed by the ids in the file. A paragraph names one id for its format and another
 * for its style.
 */
export interface HwpxShapes {
  paraKinds: ReadonlyMap<string | undefined, HwpxParagraphShape>;
  /** The heading level of each style. */
  styleLevels: ReadonlyMap<string | undefined, number>;
}

/**
 * Lists carry no alignment, so code that reads it must check the kind first.
 */
export type HwpxParagraphKind =
  | { kind: 'heading'; level: number; alignment: string | undefined; spacing: HwpxParagraphSpacing | undefined }
  | { kind: 'list'; ordered: boolean; spacing: HwpxParagraphSpacing | undefined }
  | { kind: 'paragraph'; alignment: string | undefined; spacing: HwpxParagraphSpacing | undefined };

/** The unit is 1/7200 inch. Files for older versions contain doubled paragraph margins. */
const UNITS_PER_POINT = 100;
/**
 * The same 10 points are stored as 1000 in a new margin and as 2000 in an old one.
 */
const OLD_UNITS_PER_POINT = 200;
const ALIGNMENTS: Readonly<Record<string, string>> = { CENTER: 'center', RIGHT: 'right' };

/**
 * The paragraph formats must be read before the styles, because a style gets its heading level
 * from the format that it refers to.
 */
export function readHwpxShapes(header: XmlElement | undefined): HwpxShapes {
  const paraKinds = new Map<string | undefined, HwpxParagraphShape>();
  for (const shape of elementsNamed(header, 'paraPr')) {
    const heading = childNamed(shape, 'heading');
    paraKinds.set(attributeNamed(shape, 'id'), {
      alignment: ALIGNMENTS[attributeNamed(childNamed(shape, 'align'), 'horizontal') ?? ''],
      spacing: readHwpxParagraphSpacing(shape),
      headingType: attributeNamed(heading, 'type') ?? 'NONE',
      headingLevel: numberNamed(heading, 'level'),
      listId: attributeNamed(heading, 'idRef') ?? '',
      startsPage: attributeNamed(childNamed(shape, 'breakSetting'), 'pageBreakBefore') === '1',
      borderId: attributeNamed(childNamed(shape, 'border'), 'borderFillIDRef'),
    });
  }
  const styleLevels = new Map<string | undefined, number>();
  for (const style of elementsNamed(header, 'style')) {
    const shape = paraKinds.get(attributeNamed(style, 'paraPrIDRef'));
    // Levels start at 0 in the file and at 1 here. A stored level is therefore not 0, and
    // `classifyHwpxParagraph` can test it for truth.
    if (shape?.headingType === 'OUTLINE') styleLevels.set(attributeNamed(style, 'id'), (shape.headingLevel ?? 0) + 1);
  }
  return { paraKinds, styleLevels };
}

/**
 * A format can hold its margins twice, in a `case` for newer programs and in a `default` for older
 * ones, each with its own unit. The margin that is found first decides which unit applies to all
 * four values.
 */
export function readHwpxParagraphSpacing(shape: XmlElement): HwpxParagraphSpacing {
  const margin = elementNamed(shape, 'margin');
  // Compares the elements themselves, not their contents: the unit is the new one only if the
  // chosen margin lies inside a `case`.
  const isNew = elementsNamed(shape, 'case').some((branch) => elementNamed(branch, 'margin') === margin);
  const points = (name: string) =>
    numberNamed(childNamed(margin, name), 'value') / (isNew ? UNITS_PER_POINT : OLD_UNITS_PER_POINT);
  const lineSpacing = elementNamed(shape, 'lineSpacing');
  // A missing type counts as a percentage, and the spelling may be in small letters.
  const isPercent = (attributeNamed(lineSpacing, 'type') ?? 'PERCENT').toUpperCase() === 'PERCENT';
  const percent = numberNamed(lineSpacing, 'value');
  const first = points('intent');
  // With an indent of -10 and no left margin, `left` becomes 10 and `first` stays -10. The first
  // line then starts at 0 and the others at 10. A positive indent leaves `left` alone.
  return {
    line: isPercent && percent > 0 ? percent / 100 : null,
    before: points('prev'),
    after: points('next'),
    left: points('left') + Math.max(0, -first),
    first,
  };
}

/**
 * The style is asked first, then the format of the paragraph. A paragraph in a heading style stays
 * a heading even if its own format has a bullet.
 */
export function classifyHwpxParagraph(paragraph: XmlElement, shapes: HwpxShapes): HwpxParagraphKind {
  const shape = shapes.paraKinds.get(attributeNamed(paragraph, 'paraPrIDRef')) ?? {};
  const { alignment, spacing, headingType, headingLevel = 0 } = shape;
  const styleLevel = shapes.styleLevels.get(attributeNamed(paragraph, 'styleIDRef'));
  if (styleLevel) return { kind: 'heading', level: styleLevel, alignment, spacing };
  switch (headingType) {
    case 'OUTLINE':
      return { kind: 'heading', level: headingLevel + 1, alignment, spacing };
    case 'NUMBER':
    case 'BULLET':
      return { kind: 'list', ordered: headingType === 'NUMBER', spacing };
    default:
      return { kind: 'paragraph', alignment, spacing };
  }
}

/**
 * The look of a run, before a highlighter or a link changes its styles.
 */
export interface HwpxTextShape {
  styles: TextStyles;
  /** In points. */
  size: number | null;
  /** For example "superscript". */
  position?: string;
}

/**
 * Styles that are off are left out and not set to false, so equal looks give equal objects.
 */
export function readHwpxTextShapes(header: XmlElement | undefined): ReadonlyMap<string | undefined, HwpxTextShape> {
  return new Map(
    elementsNamed(header, 'charPr').map((shape) => {
      // For some formats, the element alone switches the style on. Underlines and strikeouts also
      // need a kind of line, since the element can be there with the value `NONE`.
      const has = (name: string) => shape.children.some((child) => localName(child) === name);
      const isDrawn = (name: string, attribute: string) =>
        has(name) && !['NONE', undefined].includes(attributeNamed(childNamed(shape, name), attribute));
      const textColor = pageColorName(attributeNamed(shape, 'textColor'));
      const backgroundColor = pageColorName(attributeNamed(shape, 'shadeColor'));
      const styles: TextStyles = {
        ...(has('bold') && { bold: true }),
        ...(has('italic') && { italic: true }),
        ...(isDrawn('underline', 'type') && { underline: true }),
        ...(isDrawn('strikeout', 'shape') && { strike: true }),
        ...(textColor && { textColor }),
        ...(backgroundColor && { backgroundColor }),
      };
      // The file spells the element `supscript`. It wins if both are present.
      const position = has('supscript') ? 'superscript' : has('subscript') ? 'subscript' : '';
      // A height of 1000 is 10 points. A missing or zero height becomes null, so its text isn't
      // counted by size.
      const size = numberNamed(shape, 'height') / 100 || null;
      return [attributeNamed(shape, 'id'), { styles, size, ...(position && { position }) }];
    }),
  );
}

/**
 * The looks of one border id, which cells and paragraphs share.
 */
export interface HwpxBorderLooks {
  backgroundColor: string | null;
  /** A letter for each side, as in the borders of a page. */
  borders: string;
}

/** Returns the backgrounds and lines of table cells and paragraphs by their id. */
export function readHwpxBorderLooks(header: XmlElement | undefined): ReadonlyMap<string | undefined, HwpxBorderLooks> {
  return new Map(
    elementsNamed(header, 'borderFill').map((fill) => [
      attributeNamed(fill, 'id'),
      {
        backgroundColor: cellColor(attributeNamed(elementNamed(fill, 'winBrush'), 'faceColor')),
        borders: ['top', 'right', 'bottom', 'left']
          .map((side) => lineLetter(childNamed(fill, `${side}Border`)))
          .join(''),
      },
    ]),
  );
}

/**
 * Lines from this width on get the letter for thick lines.
 */
const THICK_MILLIMETERS = 0.5;

/**
 * Gives n for no line, d for dots or dashes, t for a thick line and - for a plain one. A width of
 * "0.12 mm" is read as 0.12 and gives -. A side that is missing counts as a plain line, because
 * its width isn't a number and the comparison fails.
 */
function lineLetter(line: XmlElement | undefined): string {
  const type = attributeNamed(line, 'type') ?? 'SOLID';
  if (type === 'NONE') return 'n';
  if (/^(DOT|DASH|LONG_DASH)/.test(type)) return 'd';
  return Number.parseFloat(attributeNamed(line, 'width') ?? '') >= THICK_MILLIMETERS ? 't' : '-';
}
