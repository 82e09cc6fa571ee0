/** Merges inherited text styles: for each property, the nearest style that sets it wins. */
import type { PptxLevelStyle, PptxTextStyle } from './textStyles.ts';

/** The nearest style first. */
export type ListStyleChain = readonly PptxTextStyle[];

const LABELED = ['fontSize', 'bold', 'italic', 'color', 'latinFont', 'eaFont', 'csFont', 'align'] as const;
export type LabeledProperty = (typeof LABELED)[number];

export interface PptxMergedLevel extends PptxLevelStyle {
  /** The name of the style that each property comes from. */
  src?: Partial<Record<LabeledProperty, string>>;
}

type Property = keyof PptxLevelStyle;

const SINGLE: readonly Property[] = [
  ...(['fontSize', 'bold', 'italic', 'cap', 'color', 'shadow', 'csFont', 'eaScript', 'align'] as const),
  ...(['bullet', 'marL', 'indent', 'hangingPunct', 'latinLnBrk', 'eaLnBrk'] as const),
];

/** Each group is taken from one style, so that an exact line height is not mixed with an inherited percentage. */
const PAIRS: readonly (readonly Property[])[] = [
  ['latinFont', 'latinFontRef'],
  ['eaFont', 'eaFontRef'],
  ['lineHeight', 'lineExact'],
  ['spaceBefore', 'spaceBeforePct'],
  ['spaceAfter', 'spaceAfterPct'],
];

const GROUPS = [...SINGLE.map((property) => [property]), ...PAIRS];

/** A style without this level falls back to its first level. */
export function mergeTextStyleLevel(chain: ListStyleChain, level: number): PptxMergedLevel | undefined {
  const styles = chain.flatMap(({ levels, src }) => {
    const style = levels[level] ?? levels[0];
    return style ? [{ style, src: src ?? 'inherited' }] : [];
  });
  if (styles.length === 0) return undefined;
  const merged: PptxMergedLevel = {};
  const sources: NonNullable<PptxMergedLevel['src']> = {};
  for (const group of GROUPS) {
    const winner = styles.find(({ style }) => group.some((property) => style[property] !== undefined));
    if (!winner) continue;
    for (const property of group) Object.assign(merged, { [property]: winner.style[property] });
    const labeled = LABELED.find((property) => property === group[0]);
    if (labeled) sources[labeled] = winner.src;
  }
  return Object.keys(sources).length > 0 ? { ...merged, src: sources } : merged;
}
