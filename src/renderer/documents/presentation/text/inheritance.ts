/** What a paragraph inherits: for each property the nearest style that states it. */
import type { PptxLevelStyle, PptxTextStyle } from './textStyles.ts';

/** The nearest style first. */
export type ListStyleChain = readonly PptxTextStyle[];

const LABELED = ['fontSize', 'bold', 'italic', 'color', 'latinFont', 'eaFont', 'csFont', 'align'] as const;
export type LabeledProperty = (typeof LABELED)[number];

export interface PptxMergedLevel extends PptxLevelStyle {
  /** Where each of these properties came from. */
  src?: Partial<Record<LabeledProperty, string>>;
}

type Property = keyof PptxLevelStyle;

const SINGLE: readonly Property[] = [
  ...(['fontSize', 'bold', 'italic', 'cap', 'color', 'shadow', 'csFont', 'eaScript', 'align'] as const),
  ...(['bullet', 'marL', 'indent', 'hangingPunct', 'latinLnBrk', 'eaLnBrk'] as const),
];

/** These come from one style together: an exact height must not meet a percentage from elsewhere. */
const PAIRS: readonly (readonly Property[])[] = [
  ['latinFont', 'latinFontRef'],
  ['eaFont', 'eaFontRef'],
  ['lineHeight', 'lineExact'],
  ['spaceBefore', 'spaceBeforePct'],
  ['spaceAfter', 'spaceAfterPct'],
];

const GROUPS = [...SINGLE.map((property) => [property]), ...PAIRS];

/** A style that lacks the level gives what it says about its first one. */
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
