/** Interior pictures that are found by their room and by how they were taken, and that tell what covers their surfaces. */
import type { Translate } from '../../locales/index.ts';

export interface ReferenceItem {
  name: string;
  tags: readonly string[];
}

export interface SurfaceLine {
  surface: string;
  text: string;
}

const ROOMS = ['living', 'bedroom', 'kitchen', 'dining', 'bathroom', 'office'] as const;
const FACETS = {
  space: ROOMS,
  direction: ['window-left', 'window-right'],
  camera: ['wide', 'close-up'],
  floor: ['floor-oak', 'floor-walnut', 'floor-stone'],
  wall: ['wall-white', 'wall-sage', 'wall-brick', 'wall-marble'],
} as const;
export type ReferenceFacet = keyof typeof FACETS;
export type ReferenceFilters = Partial<Record<ReferenceFacet, readonly string[]>>;

const MAIN_FACETS: readonly ReferenceFacet[] = ['space', 'direction', 'camera'];
/** Only asked for once a room is chosen: they say little about a mix of rooms. */
const ROOM_FACETS: readonly ReferenceFacet[] = ['wall', 'floor'];
const SURFACES = ['wall', 'floor'] as const;
const WALLPAPERS = ['wallpaper-linen', 'wallpaper-stripe'] as const;

export function referenceFacets({ space }: ReferenceFilters): ReferenceFacet[] {
  return space?.length ? [...MAIN_FACETS, ...ROOM_FACETS] : [...MAIN_FACETS];
}

export const referenceTags = (facet: ReferenceFacet): readonly string[] => FACETS[facet];

/** `koreanLabel` is searched in whatever language the window has: many users type Korean into an English window. */
export function filterDesignReferences<Item extends ReferenceItem>(
  items: readonly Item[],
  filters: ReferenceFilters,
  search: string,
  koreanLabel: (tag: string) => string,
): Item[] {
  const facets = referenceFacets(filters);
  const wanted = search.trim().toLowerCase();
  return items.filter(({ name, tags }) => {
    const isOfFacets = facets.every((facet) => {
      const chosen = filters[facet];
      return !chosen?.length || tags.some((tag) => chosen.includes(tag));
    });
    return isOfFacets && (!wanted || [name, ...tags.map(koreanLabel)].join('\n').toLowerCase().includes(wanted));
  });
}

/** Living rooms have a balcony window on their right, as most Korean apartments do. */
export function designReferenceLines({ tags }: Pick<ReferenceItem, 'tags'>, t: Translate): SurfaceLine[] {
  const room = tags.find((tag) => (ROOMS as readonly string[]).includes(tag));
  if (!room) return [];
  const lines = SURFACES.flatMap((surface) =>
    tags
      .filter((tag) => (FACETS[surface] as readonly string[]).includes(tag))
      .map((tag) => ({ surface: t(`library:designReferences.groups.${surface}`), text: tagLabel(tag, t) })),
  );
  if (room !== 'living') return lines;
  const wallpaper = WALLPAPERS.find((tag) => tags.includes(tag));
  if (wallpaper) {
    const text = t(`library:designReferences.wallpapers.${wallpaper}`);
    lines.push({ surface: t('library:designReferences.leftWall'), text });
  }
  const text = t('library:designReferences.balconyWindow');
  return [...lines, { surface: t('library:designReferences.rightWall'), text }];
}

export function designReferenceCaption({ name, tags }: ReferenceItem, t: Translate): string {
  const first = (facet: ReferenceFacet) => tags.find((tag) => (FACETS[facet] as readonly string[]).includes(tag));
  const labels = [first('space'), first('camera')].flatMap((tag) => (tag ? [tagLabel(tag, t)] : []));
  return labels.join(' · ') || name;
}

/** The tag itself when this version has no words for it. */
export function tagLabel(tag: string, t: Translate): string {
  const isKnown = Object.values(FACETS).some((tags) => (tags as readonly string[]).includes(tag));
  return isKnown ? t(`library:designReferences.tags.${tag}` as 'library:designReferences.tags.living') : tag;
}
