/**
 * Changes how text boxes of the canvas library wrap their lines. A word that is longer than a line is broken. Without
 * this, the box would become wider than the page. After a bullet or an indent that ends with a no-break space, the next
 * lines start below the text.
 */
import { Textbox } from 'fabric';
import './paragraphAligns.ts';

/** In multiples of the font size. A word that is only slightly too long stays whole, because another font may be wider. */
const OVERHANG = 0.4;
const INDENT = /^\u00a0*(?:[^\s]{1,8}\u00a0+)?/;

/** The indents of the wrapped lines, for each paragraph. */
const indents = new WeakMap<Textbox, number[]>();

const { _wrapLine, _getLineLeftOffset, missingNewlineOffset } = Textbox.prototype;

Textbox.prototype._wrapLine = function (paragraph, desiredWidth, data, reservedSpace = 0) {
  if (this.splitByGrapheme) return _wrapLine.call(this, paragraph, desiredWidth, data, reservedSpace);
  const words = data.wordsData[paragraph] ?? [];
  const width = desiredWidth - reservedSpace;
  const spacing = this._getWidthOfCharSpacing();
  const indent = indentOf(this, paragraph, words[0]?.word ?? [], width);
  const lines: string[][] = [];
  let line: string[] = [];
  let used = 0;
  let offset = 0;
  const room = () => (lines.length === 0 ? width : width - indent);
  const startLine = () => {
    lines.push(line);
    line = [];
    used = 0;
  };
  for (const [index, { word, width: length }] of words.entries()) {
    if (index > 0) {
      const space = this._measureWord([' '], paragraph, offset - 1);
      if (used + space + length - spacing > room()) startLine();
      else {
        line.push(' ');
        used += space;
      }
    }
    if (length - spacing <= room() + OVERHANG * this.fontSize) {
      line.push(...word);
      used += length;
    } else {
      for (const [position, character] of word.entries()) {
        const size = this._measureWord([character], paragraph, offset + position);
        if (line.length > 0 && used + size - spacing > room()) startLine();
        line.push(character);
        used += size;
      }
    }
    offset += word.length + 1;
  }
  return [...lines, line];
};

function indentOf(text: Textbox, paragraph: number, start: readonly string[], width: number): number {
  const lead = INDENT.exec(start.join(''))?.[0] ?? '';
  const align = text.sornTextAligns?.[paragraph] ?? text.textAlign;
  const indent = lead && align === 'left' ? text._measureWord([...lead], paragraph) : 0;
  const known = indents.get(text) ?? [];
  // A narrow box needs its whole width.
  known[paragraph] = indent < width / 2 ? indent : 0;
  indents.set(text, known);
  return known[paragraph];
}

Textbox.prototype._getLineLeftOffset = function (lineIndex) {
  const { line = 0, offset = 0 } = this._styleMap?.[lineIndex] ?? {};
  const indent = offset > 0 && !this.splitByGrapheme ? (indents.get(this)?.[line] ?? 0) : 0;
  return _getLineLeftOffset.call(this, lineIndex) + indent;
};

/** Wrapping removes the space at the end of a line, but there is none inside a broken word. */
Textbox.prototype.missingNewlineOffset = function (lineIndex, skipWrapping) {
  const [own, next] = [this._styleMap[lineIndex], this._styleMap[lineIndex + 1]];
  const isInWord =
    own && own.line === next?.line && next.offset === own.offset + (this._textLines[lineIndex]?.length ?? 0);
  return isInWord && !this.splitByGrapheme && !skipWrapping
    ? 0
    : missingNewlineOffset.call(this, lineIndex, skipWrapping);
};
