/** The filters for materials. The server uses the same ids, so changes are needed on both sides. */

export const onlineLibraryAttributes = {
  filters: ['color', 'brightness', 'pattern', 'use'],
  /** Maps each value to the source tags of matching items. */
  facets: {
    color: {
      white: ['white'],
      gray: ['gray', 'grey'],
      black: ['black'],
      beige: ['beige', 'ivory', 'cream'],
      brown: ['brown', 'tan'],
      yellow: ['yellow', 'mustard', 'gold'],
      red: ['red', 'terracotta', 'orange'],
      green: ['green', 'olive'],
      blue: ['blue', 'navy'],
      pink: ['pink', 'purple'],
    },
    brightness: { light: ['light'], medium: ['medium'], dark: ['dark'] },
    pattern: {
      herringbone: ['herringbone'],
      chevron: ['chevron'],
      grid: ['grid'],
      brickwork: ['brickwork'],
      mosaic: ['mosaic'],
      veined: ['veined'],
      speckled: ['speckled', 'terrazzo'],
      striped: ['striped'],
      checked: ['checked'],
    },
    use: { floor: ['floor'], wall: ['wall'], furniture: ['upholstery', 'joinery'], outdoor: ['outdoor'] },
  },
} as const satisfies { filters: string[]; facets: Record<string, Record<string, readonly string[]>> };

export type MaterialFacet = (typeof onlineLibraryAttributes.filters)[number];
/**
 * Holds at most one chosen value for each facet.
 */
export type MaterialFilters = Partial<Record<MaterialFacet, string>>;

/** The values that occur in the results. */
export interface MaterialFacetSummary {
  id: MaterialFacet;
  values: string[];
}

/**
 * Only this many tags of an item are looked at; later ones are ignored.
 */
const MOST_TAGS = 64;
/**
 * Longer tags are skipped, not shortened. The length is measured before trimming.
 */
const LONGEST_TAG = 64;

export function isMaterialFacet(name: string): name is MaterialFacet {
  return (onlineLibraryAttributes.filters as readonly string[]).includes(name);
}

/**
 * Accepts only the table's own keys, so inherited names such as `toString` are refused.
 */
export function isFacetValue(facet: MaterialFacet, value: unknown): value is string {
  return typeof value === 'string' && Object.hasOwn(onlineLibraryAttributes.facets[facet], value);
}

/** Returns the values in the order of the table. */
export function facetValues(item: { sourceTags?: readonly unknown[] | null }, facet: string): string[] {
  if (!isMaterialFacet(facet)) return [];
  // Missing or null tags count as none. The cut comes before the filter, so entries that aren't
  // strings use up places too.
  const tags = (item.sourceTags ?? [])
    .slice(0, MOST_TAGS)
    .filter((tag) => typeof tag === 'string' && tag.length <= LONGEST_TAG)
    .map((tag) => String(tag).trim().toLowerCase());
  const values: [string, readonly string[]][] = Object.entries(onlineLibraryAttributes.facets[facet]);
  // A tag must equal a known one as a whole: `dark grey` doesn't match `grey`. For `color`, the
  // tags `Navy` and ` Grey ` give `gray`, `blue`, because the table sets the order and each value
  // appears once.
  return values.filter(([, known]) => known.some((tag) => tags.includes(tag))).map(([value]) => value);
}
