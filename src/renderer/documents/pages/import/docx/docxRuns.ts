/** Reads the content of a paragraph in a Word file: formatted text, images, breaks and text boxes. */
import type { Size } from '../../../../../shared/board/model.ts';
import { withSmallDigits } from '../../../../../shared/office/smallDigits.ts';
import { symbolCharacter, withoutPrivateCharacters } from '../../../../../shared/office/symbolFonts.ts';
import type { XmlElement } from '../../../../../shared/office/xmlElements.ts';
import { type ImportedEntry, linkAddress, type OmissionKind, type Piece, plainText } from '../documentPieces.ts';
import { type ImageView, imageViewOf } from '../imageView.ts';
import { attributeNamed, childNamed, elementNamed, localName, numberNamed, textIn } from '../xmlNames.ts';
import { type DocxStyles, docxTextStyles, firstWith, isOn } from './docxStyles.ts';

export interface DocxRuns {
  styles: DocxStyles;
  /** The number of characters in each font size. */
  sizeCounts: Map<number, number>;
  /** Both functions take the id of a relationship. */
  targetOf: (id: string) => string | null;
  addImage: (id: string, view?: ImageView) => number | null;
  readBody: (element: XmlElement) => ImportedEntry[];
  /** Returns the mark of a note, for example "[1]". The text of the notes is added at the end of the page. */
  markOfNote: (kind: NoteKind, id: string) => string;
  /** The mark of the note that contains the current text. */
  ownMark: string;
  omit: (kind: OmissionKind) => void;
  /** The fields that contain the current text, the innermost one last. */
  fields: OpenField[];
}

export type NoteKind = 'footnote' | 'endnote';

/** A field consists of a command, for example a link, and the text that it shows. */
interface OpenField {
  command: string;
  isShown: boolean;
}

export interface RunSurroundings {
  /** The styles of the paragraph. */
  styles: readonly XmlElement[];
  /** True in headings, whose text has its own style on a page. */
  isHeading: boolean;
  href?: string | null;
}

const EMU_PER_PIXEL = 9_525;
const PIXELS_PER_POINT = 96 / 72;
const FULL_CROP = 100_000;
const QUARTER_TURN = 90 * 60_000;

/** Skips deleted text and field codes. */
export function readDocxPieces(parent: XmlElement, context: DocxRuns, place: RunSurroundings): Piece[] {
  return parent.children.flatMap((element): Piece[] => {
    switch (localName(element)) {
      case 'r':
        return runPieces(element, context, place);
      case 'hyperlink': {
        const anchor = attributeNamed(element, 'anchor');
        const target = context.targetOf(attributeNamed(element, 'id') ?? '');
        const href = linkAddress(target && anchor && !target.includes('#') ? `${target}#${anchor}` : target);
        return readDocxPieces(element, context, { ...place, href });
      }
      case 'sdt':
        return readDocxPieces(childNamed(element, 'sdtContent') ?? element, context, place);
      case 'f':
        // A fraction of a formula. Without a sign, 3/4 would become 34.
        return ['num', 'den'].flatMap((part, index) => [
          ...(index > 0 ? [plainText('/')] : []),
          ...inParentheses(readDocxPieces(childNamed(element, part) ?? element, context, place)),
        ]);
      case 'sup': {
        // A power in a formula
        const power = readDocxPieces(element, context, place);
        return power.length > 0 ? [plainText('^'), ...inParentheses(power)] : [];
      }
      case 'rad':
        return [plainText('√'), ...inParentheses(readDocxPieces(childNamed(element, 'e') ?? element, context, place))];
      case 'pPr':
      case 'sdtPr':
      case 'del':
      case 'moveFrom':
        return [];
      default:
        // Read the content of all other elements, for example inserted text, smart tags, fields and formulas.
        return element.children.length > 0 ? readDocxPieces(element, context, place) : [];
    }
  });
}

function inParentheses(pieces: readonly Piece[]): Piece[] {
  const text = pieces.map((piece) => (piece.kind === 'text' ? piece.text : '')).join('');
  return /^[\p{L}\d.,]*$/u.test(text) ? [...pieces] : [plainText('('), ...pieces, plainText(')')];
}

/** Small digits that LibreOffice has read from a web page are moved and smaller, instead of marked as superscript. */
function movedPosition(own: XmlElement | undefined, around: readonly (XmlElement | undefined)[]): string | undefined {
  const offset = numberNamed(childNamed(own, 'position'), 'val');
  const size = numberNamed(childNamed(own, 'sz'), 'val');
  if (offset === 0 || size === 0 || size >= numberNamed(firstWith(around, 'sz'), 'val')) return undefined;
  return offset > 0 ? 'superscript' : 'subscript';
}

function runPieces(run: XmlElement, context: DocxRuns, place: RunSurroundings): Piece[] {
  const own = childNamed(run, 'rPr');
  const textStyles = context.styles.ofText(attributeNamed(childNamed(own, 'rStyle'), 'val'));
  const looks = [own, ...textStyles.map((style) => childNamed(style, 'rPr'))];
  const inherited = [...looks, ...place.styles.map((style) => childNamed(style, 'rPr')), context.styles.textDefaults];
  const isSet = (name: string) => {
    const element = firstWith(inherited, name);
    return element !== undefined && isOn(attributeNamed(element, 'val'));
  };
  if (isSet('vanish')) return [];
  const href = place.href ?? linkOfFields(context.fields);
  const styles = docxTextStyles(place.isHeading || href ? [own] : inherited);
  // Links on a page always have their own style.
  if (href) for (const name of ['underline', 'textColor'] as const) delete styles[name];
  const size = numberNamed(firstWith(inherited, 'sz'), 'val') / 2 || null;
  const font = attributeNamed(firstWith(inherited, 'rFonts'), 'ascii');
  const text = (words: string): Piece[] => {
    // The command of a field can contain other fields with their results.
    if (context.fields.slice(0, -1).some(({ isShown }) => !isShown)) return [];
    if (size) context.sizeCounts.set(size, (context.sizeCounts.get(size) ?? 0) + words.trim().length);
    return words ? [{ kind: 'text', text: words, styles, href, size }] : [];
  };

  const readRun = (element: XmlElement) => (localName(element) === 'r' ? runPieces(element, context, place) : []);
  const read = (element: XmlElement): Piece[] => {
    switch (localName(element)) {
      case 't':
        return text(
          withSmallDigits(
            withoutPrivateCharacters(isSet('caps') ? textIn(element).toUpperCase() : textIn(element), font),
            attributeNamed(firstWith(looks, 'vertAlign'), 'val') ?? movedPosition(own, inherited.slice(1)),
          ),
        );
      case 'sym':
        return text(
          symbolCharacter(
            // Damaged files can have more digits than a character.
            Number.parseInt((attributeNamed(element, 'char') ?? '').slice(-4), 16),
            attributeNamed(element, 'font') ?? font,
          ),
        );
      case 'ruby': {
        // The reading is shown above the words, which pages can't do.
        const [base, reading] = ['rubyBase', 'rt'].map(
          (part) => childNamed(element, part)?.children.flatMap(readRun) ?? [],
        );
        return [...(base ?? []), ...(reading?.length ? [...text('('), ...reading, ...text(')')] : [])];
      }
      case 'footnoteReference':
      case 'endnoteReference': {
        const kind = localName(element) === 'footnoteReference' ? 'footnote' : 'endnote';
        return text(context.markOfNote(kind, attributeNamed(element, 'id') ?? ''));
      }
      case 'footnoteRef':
      case 'endnoteRef':
        return text(context.ownMark);
      case 'commentReference':
        context.omit('comment');
        return [];
      case 'fldChar': {
        const checkBox = childNamed(element, 'ffData', 'checkBox');
        const box = checkBox ? text(isCheckedBox(checkBox) ? '☑' : '☐') : [];
        readFieldMark(attributeNamed(element, 'fldCharType'), context.fields);
        return box;
      }
      case 'instrText': {
        const field = context.fields.at(-1);
        if (field) field.command += textIn(element);
        return [];
      }
      case 'tab':
      case 'ptab':
        return text('\t');
      case 'noBreakHyphen':
        return text('\u2011');
      case 'cr':
        return text('\n');
      case 'br': {
        const type = attributeNamed(element, 'type');
        return type === 'page' ? [{ kind: 'pageBreak' }] : type === 'column' ? [] : text('\n');
      }
      case 'AlternateContent': {
        // The file contains the drawing again as a fallback for older programs, so read only one of them. For new kinds
        // of charts, the fallback is an image.
        const versions = ['Choice', 'Fallback'].map((name) => childNamed(element, name));
        const version =
          versions.find((each) => each && drawingParts(each, each).length > 0) ?? versions[0] ?? versions[1];
        return version?.children.flatMap(read) ?? [];
      }
      case 'drawing':
      case 'pict':
      case 'object':
        return drawingPieces(element, context);
      default:
        return [];
    }
  };
  return run.children.flatMap(read);
}

function readFieldMark(type: string | undefined, fields: OpenField[]): void {
  const field = fields.at(-1);
  if (type === 'begin') fields.push({ command: '', isShown: false });
  else if (type === 'separate' && field) field.isShown = true;
  else if (type === 'end') fields.pop();
}

function linkOfFields(fields: readonly OpenField[]): string | null {
  const links = fields.map(({ command, isShown }) => isShown && /^\s*HYPERLINK\s+"([^"]+)"/i.exec(command)?.[1]);
  return linkAddress(links.findLast(Boolean) || null);
}

function isCheckedBox(checkBox: XmlElement): boolean {
  const state = childNamed(checkBox, 'checked') ?? childNamed(checkBox, 'default');
  return state !== undefined && isOn(attributeNamed(state, 'val'));
}

/** A group contains several images and text boxes, for example a photo and its label. */
function drawingPieces(drawing: XmlElement, context: DocxRuns): Piece[] {
  const parts = drawingParts(drawing, drawing);
  // Word stores a horizontal line as a shape.
  if (attributeNamed(elementNamed(drawing, 'rect'), 'hr') === 't') {
    return [{ kind: 'blocks', entries: [{ block: { type: 'divider' } }] }];
  }
  if (parts.length === 0) context.omit(omissionOf(drawing));
  const isGroup = parts.length > 1;
  return parts.flatMap(({ content, shape }): Piece[] => {
    if (localName(content) === 'txbxContent') return [{ kind: 'blocks', entries: context.readBody(content) }];
    const id = attributeNamed(content, 'embed') ?? attributeNamed(content, 'id');
    const view = viewOf(shape);
    const image = id === undefined ? null : context.addImage(id, view);
    if (image === null) {
      context.omit('image');
      return [];
    }
    const isFloating = !isGroup && childNamed(drawing, 'anchor') !== undefined;
    const { width, height } = isGroup ? sizeInGroup(shape, drawing) : sizeOf(drawing);
    const isSideways = (view?.quarterTurns ?? 0) % 2 === 1;
    const size = isSideways ? { width: height, height: width } : { width, height };
    return [{ kind: 'picture', image, ...size, isFloating }];
  });
}

/** Angles between the quarter turns are rounded, because the corners would be missing. */
function viewOf(shape: XmlElement): ImageView | undefined {
  const hidden = elementNamed(shape, 'srcRect');
  const [left = 0, top = 0, right = 0, bottom = 0] = ['l', 't', 'r', 'b'].map(
    (side) => numberNamed(hidden, side) / FULL_CROP,
  );
  const place = childNamed(shape, 'spPr', 'xfrm');
  const isFlipped = (name: string) => ['1', 'true'].includes(attributeNamed(place, name) ?? '');
  return imageViewOf({
    crop: { left, top, right, bottom },
    quarterTurns: Math.round(numberNamed(place, 'rot') / QUARTER_TURN),
    isFlippedX: isFlipped('flipH'),
    isFlippedY: isFlipped('flipV'),
  });
}

function omissionOf(drawing: XmlElement): OmissionKind {
  if (elementNamed(drawing, 'control')) return 'formField';
  if (localName(drawing) === 'object') return 'object';
  const content = attributeNamed(elementNamed(drawing, 'graphicData'), 'uri') ?? '';
  return /\/chart/.test(content) ? 'chart' : /\/diagram/.test(content) ? 'diagram' : 'drawing';
}

interface DrawingPart {
  /** A text box or an image. */
  content: XmlElement;
  shape: XmlElement;
}

function drawingParts(parent: XmlElement, shape: XmlElement): DrawingPart[] {
  return parent.children.flatMap((element) => {
    const name = localName(element);
    if (['txbxContent', 'blip', 'imagedata'].includes(name)) return [{ content: element, shape }];
    return drawingParts(element, ['pic', 'wsp'].includes(name) ? element : shape);
  });
}

function sizeOf(drawing: XmlElement): Size {
  const extent = elementNamed(drawing, 'extent');
  if (extent) {
    return { width: numberNamed(extent, 'cx') / EMU_PER_PIXEL, height: numberNamed(extent, 'cy') / EMU_PER_PIXEL };
  }
  const css = attributeNamed(elementNamed(drawing, 'shape'), 'style') ?? '';
  const length = (name: string) =>
    Number(new RegExp(`(?:^|;)\\s*${name}:\\s*([\\d.]+)pt`).exec(css)?.[1] ?? 0) * PIXELS_PER_POINT;
  return { width: length('width'), height: length('height') };
}

/** A group that was resized has its own unit of length. */
function sizeInGroup(shape: XmlElement, drawing: XmlElement): Size {
  const size = childNamed(shape, 'spPr', 'xfrm', 'ext');
  const unit = numberNamed(elementNamed(drawing, 'chExt'), 'cx') / sizeOf(drawing).width || EMU_PER_PIXEL;
  return { width: numberNamed(size, 'cx') / unit, height: numberNamed(size, 'cy') / unit };
}
