/** Reads the content of a paragraph in a Hangul file: formatted text, images, tables and text boxes. */
import { withSmallDigits } from '../../../../../shared/office/smallDigits.ts';
import type { XmlElement } from '../../../../../shared/office/xmlElements.ts';
import {
  type ImportedEntry,
  linkAddress,
  type OmissionKind,
  type Piece,
  type TextPiece,
  tabText,
} from '../documentPieces.ts';
import type { ImageView } from '../imageView.ts';
import { plainTextOf } from '../linePieces.ts';
import { formatListNumber } from '../listNumbers.ts';
import { pageColorName } from '../pageColors.ts';
import {
  attributeNamed,
  childNamed,
  childrenNamed,
  elementNamed,
  elementsNamed,
  localName,
  mixedContentOf,
  numberNamed,
  textIn,
} from '../xmlNames.ts';
import { hwpxNumberFormat } from './hwpxLists.ts';
import { readHwpxPicture, readHwpxView } from './hwpxPicture.ts';
import type { HwpxTextShape } from './hwpxShapes.ts';
import { hwpxTable, type ReadCell } from './hwpxTable.ts';

/**
 * The two names are also the names of the note elements in the file and the keys of `notes`, so
 * `controlText` can use an element name directly to find its list.
 */
export type HwpxNoteKind = 'footNote' | 'endNote';

/**
 * One object serves a whole import. Nested reads share it, so the sizes, notes and omissions found
 * inside cells, text boxes and captions end up in the same lists as those of the main text.
 */
export interface HwpxRuns {
  textShapes: ReadonlyMap<string | undefined, HwpxTextShape>;
  /**
   * Counts characters by font size in points, without the spaces at both ends of a piece.
   * `piecesOf` fills it, and the counts are complete only after the notes are read too.
   */
  sizeCounts: Map<number, number>;
  /** Takes the id of a binary item. */
  addImage: (itemId: string, view?: ImageView) => number | null;
  /**
   * Reads the paragraphs inside an element as blocks. It leads back to `readHwpxPieces` for each
   * of them, so boxes within boxes are read by recursion.
   */
  readBody: (element: XmlElement) => ImportedEntry[];
  readCell: ReadCell;
  /** The texts of the notes. They are added at the end of the page. */
  notes: Record<HwpxNoteKind, XmlElement[]>;
  /** The mark of the note that contains the current text. The file numbers the notes of each section separately. */
  ownMark: string;
  omit: (kind: OmissionKind) => void;
}

/**
 * Sizes are in 1/7200 inch and pages count 96 pixels to an inch: 7200 / 96 = 75. A picture with a
 * width of 5670 becomes 75.6 pixels wide.
 */
const UNITS_PER_PIXEL = 75;
/** The line that a tab shows, as a number. */
const SOLID_LINE = '1';
/**
 * Elements inside a text element that stand for one character. Other elements that are missing
 * here add nothing to the text.
 */
const CHARACTERS: Readonly<Record<string, string>> = {
  lineBreak: '\n',
  nbSpace: '\u00a0',
  fwSpace: ' ',
  hyphen: '-',
};

/**
 * Objects that a page can't show, with the kind that is reported to the user's list of omissions.
 * An `edit` field is reported too, although `readObject` keeps its text.
 */
const OMISSIONS: Readonly<Record<string, OmissionKind>> = {
  chart: 'chart',
  ole: 'object',
  video: 'video',
  ...Object.fromEntries(
    ['line', 'connectLine', 'rect', 'ellipse', 'arc', 'polygon', 'curve'].map((name) => [name, 'drawing']),
  ),
  ...Object.fromEntries(
    ['btn', 'radioBtn', 'checkBtn', 'comboBox', 'listBox', 'scrollBar', 'edit'].map((name) => [name, 'formField']),
  ),
};

/**
 * Goes through the runs in order and turns each child into pieces. The inner functions share the
 * variables below, because a link, a deletion or a highlight can begin in one run and end in a
 * later one. They start afresh with each paragraph, so a mark without an end doesn't reach the
 * next one.
 */
export function readHwpxPieces(paragraph: XmlElement, context: HwpxRuns): Piece[] {
  // The address of the link that is open, or null. `controlText` changes it and `piecesOf` reads
  // it, so the order in which runs are read matters.
  let href: string | null = null;
  /** True while reading text that was deleted with change tracking. */
  let isDeleted = false;
  /** The color of the highlighter, or null. */
  let highlight: string | null = null;
  // Floating pictures wait here, as their place in the text says little about their place on the
  // paper.
  const floating: { piece: Piece; offset: number }[] = [];

  // Collects text until the highlight changes, so one element can give several pieces with
  // different backgrounds.
  function textPieces(element: XmlElement, shape: HwpxTextShape): TextPiece[] {
    const pieces: TextPiece[] = [];
    let text = '';
    const endPiece = () => {
      // The highlighter replaces the shade color of the character format while it is on.
      const styles = highlight ? { ...shape.styles, backgroundColor: highlight } : shape.styles;
      pieces.push(...piecesOf(withSmallDigits(text, shape.position), { ...shape, styles }));
      text = '';
    };
    for (const part of mixedContentOf(element)) {
      const name = typeof part === 'string' ? '' : localName(part);
      // A deletion doesn't end the piece. The text before and after it has the same look and can
      // stay together.
      if (name === 'deleteBegin' || name === 'deleteEnd') isDeleted = name === 'deleteBegin';
      else if (typeof part !== 'string' && (name === 'markpenBegin' || name === 'markpenEnd')) {
        // The text so far must get the old highlight, so it is closed before the color changes.
        endPiece();
        highlight = name === 'markpenBegin' ? pageColorName(attributeNamed(part, 'color')) : null;
      } else if (!isDeleted && typeof part !== 'string' && name === 'tab') {
        const hasLine = attributeNamed(part, 'leader') === SOLID_LINE;
        // An underlined tab can stand for a line to write on, so the tab's text depends on its
        // leader and on the underline of the run.
        text += tabText({ hasLine, isUnderlined: shape.styles.underline });
      } else if (!isDeleted) text += typeof part === 'string' ? part : (CHARACTERS[name] ?? '');
    }
    endPiece();
    return pieces;
  }

  // Makes at most one piece. Text without a size isn't counted, and empty text gives no piece, so
  // a paragraph with nothing but empty runs counts as empty in `entriesOf`.
  function piecesOf(text: string, { styles, size }: HwpxTextShape): TextPiece[] {
    if (size) context.sizeCounts.set(size, (context.sizeCounts.get(size) ?? 0) + text.trim().length);
    if (!text) return [];
    if (!href) return [{ kind: 'text', text, styles, href, size }];
    // Pages have their own look for links.
    const { underline: _underline, textColor: _textColor, ...linkStyles } = styles;
    return [{ kind: 'text', text, styles: linkStyles, href, size }];
  }

  /** Returns the text of a field, note or number. Most controls have none. */
  function controlText(element: XmlElement): string {
    const name = localName(element);
    switch (name) {
      case 'fieldBegin':
        // `linkOf` can return null, and then the words of the field stay plain text.
        if (attributeNamed(element, 'type') === 'HYPERLINK') href = linkOf(element);
        if (attributeNamed(element, 'type') === 'MEMO') context.omit('comment');
        return '';
      case 'fieldEnd':
        href = null;
        return '';
      case 'footNote':
      case 'endNote':
        // The note is added before the length is read, so the first note gets number 1. The
        // position in this list is also what `importHwpxToPageBlocks` uses for the mark in front
        // of the note, and both must agree.
        context.notes[name].push(element);
        return hwpxNoteMark(name, context.notes[name].length);
      case 'autoNum':
        // Inside a note, this element repeats the note's own number. The mark of the context is
        // used instead of the number in the file, because that number can start again in each
        // section. Other numbers, such as those of tables, are taken from the file.
        return /^(FOOT|END)NOTE$/.test(attributeNamed(element, 'numType') ?? '')
          ? context.ownMark
          : numberText(element);
      case 'hiddenComment':
        context.omit('comment');
        return '';
      case 'header':
      case 'footer':
        // A header or footer with only digits or signs, such as a page number, isn't reported. At
        // least one letter is needed.
        if (elementsNamed(element, 't').some((text) => /\p{L}/u.test(textIn(text)))) context.omit('headerFooter');
        return '';
      default:
        return '';
    }
  }

  // Adds the caption of an object as blocks of its own, above it if its side is `TOP` and
  // otherwise below. Pictures are left to `readObject`, which stores the caption as a property of
  // the picture.
  function read(element: XmlElement, shape: HwpxTextShape): Piece[] {
    const caption = childNamed(element, 'caption');
    const name = localName(element);
    if (!caption || name === 'pic') return readObject(element, shape);
    const entries = context.readBody(childNamed(caption, 'subList') ?? caption);
    const piece: Piece = { kind: 'blocks', entries };
    const isAbove = attributeNamed(caption, 'side') === 'TOP';
    return isAbove ? [piece, ...readObject(element, shape)] : [...readObject(element, shape), piece];
  }

  function readObject(element: XmlElement, shape: HwpxTextShape): Piece[] {
    const name = localName(element);
    switch (name) {
      case 't':
        return textPieces(element, shape);
      case 'ctrl':
        // All controls are read before the piece is made, so a link that begins here already
        // applies to the text of this element.
        return piecesOf(element.children.map(controlText).join(''), shape);
      case 'tbl':
        return [{ kind: 'blocks', entries: hwpxTable(element, context.readCell) }];
      case 'pic': {
        const picture = readHwpxPicture(element);
        // Null if the picture has no usable reference or the image can't be added. An index of 0
        // is valid, so the result is compared with null.
        const image = picture && context.addImage(picture.imageRef, readHwpxView(element));
        if (!picture || image === null) {
          context.omit('image');
          return [];
        }
        const [width, height] = [picture.width / UNITS_PER_PIXEL, picture.height / UNITS_PER_PIXEL];
        const text = childNamed(element, 'caption', 'subList');
        const caption = text ? plainTextOf(context.readBody(text).map(({ block }) => block)) : '';
        const isFloating = picture.float !== null;
        const piece: Piece = { kind: 'picture', image, width, height, isFloating, ...(caption && { caption }) };
        // A picture that stands in the line like a character keeps its place among the text.
        if (!picture.float) return [piece];
        floating.push({ piece, offset: picture.float.offset });
        return [];
      }
      case 'container':
        // The parts of a group are read one after the other, as if they stood in the run
        // themselves.
        return element.children.flatMap((child) => read(child, shape));
      // Only one branch is read, the first `case` or else the `default`. Reading both would show
      // the object twice.
      case 'switch':
        // The file contains the object again for older versions.
        return (
          (childNamed(element, 'case') ?? childNamed(element, 'default'))?.children.flatMap((child) =>
            read(child, shape),
          ) ?? []
        );
      // The formula is kept as the text of its script, not drawn.
      case 'equation':
        return textPieces(childNamed(element, 'script') ?? element, shape);
      case 'dutmal': {
        // The reading is shown above the words, which pages can't do.
        const [words, reading] = ['mainText', 'subText'].map((part) =>
          textIn(childNamed(element, part) ?? element).trim(),
        );
        // With 木材 as the words and 목재 as the reading, the text becomes 木材(목재). Without a reading,
        // there are no brackets.
        return piecesOf(reading ? `${words}(${reading})` : (words ?? ''), shape);
      }
      case 'compose':
        return piecesOf(attributeNamed(element, 'composeText') ?? '', shape);
      case 'textart':
        return piecesOf(attributeNamed(element, 'text') ?? '', shape);
      default: {
        // A shape that contains text.
        const box = elementNamed(childNamed(element, 'drawText'), 'subList');
        if (box) return [{ kind: 'blocks', entries: context.readBody(box) }];
        const omission = OMISSIONS[name];
        if (omission) context.omit(omission);
        // Empty text gives no pieces, so an unknown element disappears without a trace here.
        return piecesOf(name === 'edit' ? textIn(childNamed(element, 'text') ?? element).trim() : '', shape);
      }
    }
  }

  const pieces = childrenNamed(paragraph, 'run').flatMap((run) => {
    // A run with an unknown format is still read, without styles and without a size.
    const shape = context.textShapes.get(attributeNamed(run, 'charPrIDRef')) ?? { styles: {}, size: null };
    return run.children.flatMap((element) => read(element, shape));
  });
  // Sort them by their vertical position on the paper.
  floating.sort((one, other) => one.offset - other.offset);
  // Floating pictures come after all other pieces of the paragraph, the highest first. Pictures at
  // the same height keep the order of the file.
  return [...pieces, ...floating.map(({ piece }) => piece)];
}

/** A page shows the notes at its end, with the same marks as in the text. */
export function hwpxNoteMark(kind: HwpxNoteKind, number: number): string {
  // The first footnote is marked [1] and the first endnote [i], so the two series can't be
  // confused.
  return `[${formatListNumber(number, kind === 'footNote' ? 'decimal' : 'lowerRoman')}]`;
}

/** Returns the number of a caption. */
function numberText(element: XmlElement): string {
  // The format can add a sign on each side of the number. Without them, table number 2 gives just
  // "2".
  const format = childNamed(element, 'autoNumFormat');
  const text = formatListNumber(numberNamed(element, 'num'), hwpxNumberFormat(attributeNamed(format, 'type')));
  return `${attributeNamed(format, 'prefixChar') ?? ''}${text}${attributeNamed(format, 'suffixChar') ?? ''}`;
}

/** The file stores the address with escaped colons, followed by options after a semicolon. */
function linkOf(field: XmlElement): string | null {
  const parameters = elementsNamed(field, 'stringParam');
  // The address is in the first parameter with one of these names. Without such a parameter, the
  // text is empty.
  const command = parameters.find((parameter) => ['Command', 'Path'].includes(attributeNamed(parameter, 'name') ?? ''));
  const text = command ? textIn(command) : '';
  // The options are cut off while the backslashes are still there, since an escaped semicolon
  // belongs to the address. `a\:b\;c;1;0` becomes `a:b;c`. Removing the backslashes first would
  // cut it after `a:b`.
  return linkAddress(text.replace(/(?<!\\);[\s\S]*$/, '').replaceAll('\\', ''));
}
