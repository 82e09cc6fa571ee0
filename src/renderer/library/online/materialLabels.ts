/** Describes a material by its appearance, size and finish. */

import { onlineItemName } from '../../../shared/library/online/itemName.ts';
import { facetValues, type MaterialFacet } from '../../../shared/library/online/materialAttributes.ts';
import type { OnlineLibraryListItem } from '../../../shared/library/online/onlineRecords.ts';
import { i18n, type TextKey, textOf } from '../../locales/index.ts';

/**
 * Most fields are optional, so records that carry only a name are accepted too.
 */
type Material = Pick<OnlineLibraryListItem, 'name'> &
  Partial<Pick<OnlineLibraryListItem, 'sourceTags' | 'sizeWidthMm' | 'sizeHeightMm' | 'sizeBasis' | 'finish'>> & {
    sourceProvider?: string | null;
  };

/**
 * Largest accepted length, inclusive: 100 m.
 */
const LONGEST_MM = 100_000;
/**
 * Typed as unknown so that `includes` accepts whatever value the catalog sends.
 */
const SIZE_BASES: readonly unknown[] = ['single_tile', 'texture_repeat'];
const FINISHES: readonly unknown[] = ['matte', 'satin', 'glossy'];

export function facetLabel(facet: MaterialFacet, value: string): string {
  return textOf(`library:online.facets.${facet}.${value}` as TextKey);
}

/**
 * Size and finish are judged separately, so one can be null while the other is shown.
 */
export function sizeAndFinishLabels(item: Material): { size: string | null; finish: string | null } {
  const { sizeWidthMm: width, sizeHeightMm: height, sizeBasis, finish } = item;
  // Checked at run time despite the declared types. Zero, negative, infinite and NaN values are
  // refused.
  const isLength = (value: unknown): value is number =>
    typeof value === 'number' && Number.isFinite(value) && value > 0 && value <= LONGEST_MM;
  // All three must hold. 600 × 600 without a known basis gives no size, because it would be
  // unclear what was measured.
  const isKnown = isLength(width) && isLength(height) && SIZE_BASES.includes(sizeBasis);
  return {
    size: isKnown ? `${width} × ${height} mm` : null,
    finish: FINISHES.includes(finish) ? textOf(`library:online.finishes.${finish}` as TextKey) : null,
  };
}

/** Returns the name in the language of the window, whatever language the catalog uses. */
export function materialDisplayName(item: Material, kind: string): string {
  // Swatches keep their own name, even if their tags would yield a description.
  if (item.sourceProvider === 'color-swatch') return item.name;
  // Several values of one facet are joined, as in 'a/b'; a facet without values gives an empty
  // string.
  const labels = (facet: MaterialFacet) =>
    facetValues(item, facet)
      .map((value) => facetLabel(facet, value))
      .join('/');
  const [brightness, color, pattern] = [labels('brightness'), labels('color'), labels('pattern')];
  if (!brightness && !color && !pattern) return item.name ?? '';
  // The color is put in lower case only after a brightness: 'Light' and 'Gray' with the kind
  // 'tile' give 'Light gray tile', but the color alone gives 'Gray tile'.
  const shade = brightness ? [brightness, color.toLowerCase()] : [color];
  // Empty parts are dropped before joining, so no stray spaces or dots remain. A pattern follows
  // the dot: 'Dark tile · Grid'.
  return [[...shade, kind].filter(Boolean).join(' '), pattern].filter(Boolean).join(' · ');
}

/** Many products have the same name as their item, and then also its translation. */
export function productLabel(item: Pick<OnlineLibraryListItem, 'name' | 'productName' | 'tags'>): string | null {
  // A product name that differs from the item name is returned untranslated.
  return item.productName === item.name ? onlineItemName(item, i18n.language) : item.productName;
}

export function unitLabel(unit: string | null | undefined): string {
  const key: string = `library:online.units.${unit}`;
  // An unknown unit is shown as it came, and a missing one as an empty string.
  return i18n.exists(key) ? textOf(key as TextKey) : (unit ?? '');
}

/** The samples of the local development cloud are not real products and are labeled as samples. */
export function brandLabel({ brandName, tags }: Pick<OnlineLibraryListItem, 'brandName' | 'tags'>): string | null {
  // The sample tag takes precedence over any brand name.
  return tags.includes('sample') ? textOf('library:online.sample') : brandName;
}
