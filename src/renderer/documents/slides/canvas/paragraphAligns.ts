/**
 * Lets the paragraphs of a text have different alignments, such as a centered title above a list, and spaces between them.
 * The canvas library only knows one alignment for the whole text. Older versions of the program also use that one, and
 * keep `sornTextAligns`.
 */
import { FabricText, IText, type Textbox } from 'fabric';

const { _getLineLeftOffset, enlargeSpaces } = FabricText.prototype;
const { shiftLineStyles } = IText.prototype;

/** Returns the alignment of a line, which can be a part of a wrapped paragraph. */
function alignOfLine(text: FabricText, lineIndex: number): string {
  const { sornTextAligns: aligns, textAlign } = text;
  return aligns?.[placeOf(text, lineIndex).paragraph] ?? textAlign;
}

/** Aligns the paragraphs that contain selected characters, or all if none are selected. */
export function alignText(text: FabricText | Textbox, align: string): void {
  if (!(text instanceof IText) || !text.isEditing || text.selectionStart === text.selectionEnd) {
    text.set({ textAlign: align as 'left', sornTextAligns: undefined });
    return;
  }
  // Positions are those of the paragraphs, not of the wrapped lines.
  const [first, last] = [text.selectionStart, text.selectionEnd].map(
    (position) => text.get2DCursorLocation(position, true).lineIndex,
  ) as [number, number];
  const count = text.text.split('\n').length;
  const aligns = Array.from({ length: count }, (_, index) => text.sornTextAligns?.[index] ?? text.textAlign);
  const isMixed = new Set(aligns.fill(align, first, last + 1)).size > 1;
  text.set(isMixed ? { sornTextAligns: aligns } : { textAlign: align as 'left', sornTextAligns: undefined });
}

FabricText.prototype._getLineLeftOffset = function (lineIndex) {
  const align = alignOfLine(this, lineIndex);
  if (align === this.textAlign) return _getLineLeftOffset.call(this, lineIndex);
  const free = this.width - this.getLineWidth(lineIndex);
  return { center: free / 2, right: free }[align] ?? 0;
};

/** The library calls it for justified texts, and would stretch the lines of all paragraphs. */
FabricText.prototype.enlargeSpaces = function () {
  const { textLines } = this;
  // Lines without spaces stay as they are.
  this.textLines = textLines.map((line, index) => (alignOfLine(this, index) === this.textAlign ? line : ''));
  enlargeSpaces.call(this);
  this.textLines = textLines;
};

const lineHeights = FabricText.prototype as unknown as { getHeightOfLineImpl(lineIndex: number): number };
const { getHeightOfLineImpl } = lineHeights;

/** The space above a paragraph makes its first line higher, like a larger letter would. */
lineHeights.getHeightOfLineImpl = function (this: FabricText, lineIndex) {
  const { paragraph, isFirstLine } = placeOf(this, lineIndex);
  const space = (isFirstLine && this.sornParagraphSpaces?.[paragraph]) || 0;
  return getHeightOfLineImpl.call(this, lineIndex) + space * this.fontSize;
};

/** The library calls it when lines are added or removed while the user is typing. */
IText.prototype.shiftLineStyles = function (lineIndex, offset) {
  shiftLineStyles.call(this, lineIndex, offset);
  const { sornTextAligns: aligns, sornParagraphSpaces: spaces } = this;
  const shifted = <Value>(values: readonly Value[], added: Value): Value[] => {
    const removed = Math.max(0, -offset);
    const inserted = Array.from({ length: Math.max(0, offset) }, () => added);
    return values.toSpliced(lineIndex + 1 - removed, removed, ...inserted);
  };
  if (aligns) this.set({ sornTextAligns: shifted(aligns, aligns[lineIndex] ?? this.textAlign) });
  // There is no space above the first paragraph.
  if (spaces) this.set({ sornParagraphSpaces: shifted(spaces, spaces[lineIndex] || (spaces[lineIndex + 1] ?? 0)) });
};

function placeOf(text: FabricText, lineIndex: number): { paragraph: number; isFirstLine: boolean } {
  const styleMap =
    '_styleMap' in text ? (text._styleMap as Record<number, { line: number; offset: number } | undefined>) : {};
  const { line, offset } = styleMap[lineIndex] ?? { line: lineIndex, offset: 0 };
  return { paragraph: line, isFirstLine: offset === 0 };
}
