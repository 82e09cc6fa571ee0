/** Collects the characters of edited texts by font. */
import type { PptxSlideModel, SlideElement } from '../model/elements.ts';
import type { TextRun } from '../model/text.ts';
import { hasEastAsianScript } from '../text/scripts.ts';
import { isChangedSlide } from '../write/slideXml.ts';
import type { FontStyle } from './embeddedFonts.ts';

/** The family, or "*" for a text without one, and the style. */
export type FontKey = `${string}|${FontStyle}`;

export function collectElementRuns(element: SlideElement, runs: TextRun[]): void {
  if (element.type === 'group') for (const child of element.children) collectElementRuns(child, runs);
  const texts =
    element.type === 'table'
      ? element.rows.flatMap((row) => row.map(({ text }) => text))
      : element.type === 'text' || element.type === 'shape'
        ? [element.text]
        : [];
  for (const text of texts) for (const paragraph of text?.paragraphs ?? []) runs.push(...paragraph.runs);
}

/** Returns undefined if nothing was edited: then no font has to be read. */
export function collectFontCharacters(deck: {
  slides: readonly PptxSlideModel[];
}): ReadonlyMap<FontKey, ReadonlySet<number>> | undefined {
  if (!deck.slides.some(isChangedSlide)) return undefined;
  const runs: TextRun[] = [];
  for (const { elements, structureDirty } of deck.slides) {
    for (const element of elements) if (structureDirty || element.dirty) collectElementRuns(element, runs);
  }
  const characters = new Map<FontKey, Set<number>>();
  for (const run of runs) {
    for (const character of run.text) {
      const code = character.codePointAt(0) ?? 0;
      if (code <= 32 || /\s/.test(character)) continue;
      const family = run.latinFamily && !hasEastAsianScript(character) ? run.latinFamily : run.fontFamily;
      const key: FontKey = `${family ?? '*'}|${fontStyle(run)}`;
      characters.set(key, (characters.get(key) ?? new Set()).add(code));
    }
  }
  return characters;
}

function fontStyle({ bold, italic }: TextRun): FontStyle {
  if (bold) return italic ? 'boldItalic' : 'bold';
  return italic ? 'italic' : 'regular';
}
