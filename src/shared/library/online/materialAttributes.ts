/** The facets by which materials can be filtered. The server knows the same ids, so a change here needs one there. */

export const onlineLibraryAttributes = {
  filters: ['color', 'brightness', 'pattern', 'use'],
  /** For each value the source tags that an item of it carries. */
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
export type MaterialFilters = Partial<Record<MaterialFacet, string>>;

/** The values that occur among the items that were found. */
export interface MaterialFacetSummary {
  id: MaterialFacet;
  values: string[];
}

const MOST_TAGS = 64;
const LONGEST_TAG = 64;

export function isMaterialFacet(name: string): name is MaterialFacet {
  return (onlineLibraryAttributes.filters as readonly string[]).includes(name);
}

export function isFacetValue(facet: MaterialFacet, value: unknown): value is string {
  return typeof value === 'string' && Object.hasOwn(onlineLibraryAttributes.facets[facet], value);
}

/** In the order of the table. */
export function facetValues(item: { sourceTags?: readonly unknown[] | null }, facet: string): string[] {
  if (!isMaterialFacet(facet)) return [];
  const tags = (item.sourceTags ?? [])
    .slice(0, MOST_TAGS)
    .filter((tag) => typeof tag === 'string' && tag.length <= LONGEST_TAG)
    .map((tag) => String(tag).trim().toLowerCase());
  const values: [string, readonly string[]][] = Object.entries(onlineLibraryAttributes.facets[facet]);
  return values.filter(([, known]) => known.some((tag) => tags.includes(tag))).map(([value]) => value);
}
