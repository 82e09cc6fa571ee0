/** Filters interior photos by room and camera view, and describes the materials of their surfaces. */

import { matchesQuery } from '../../../shared/records/matchesQuery.ts';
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
/** These filters only appear after a room was selected, because they make little sense for several kinds of rooms. */
const ROOM_FACETS: readonly ReferenceFacet[] = ['wall', 'floor'];
const SURFACES = ['wall', 'floor'] as const;
const WALLPAPERS = ['wallpaper-linen', 'wallpaper-stripe'] as const;

export function referenceFacets({ space }: ReferenceFilters): ReferenceFacet[] {
  return space?.length ? [...MAIN_FACETS, ...ROOM_FACETS] : [...MAIN_FACETS];
}

export const referenceTags = (facet: ReferenceFacet): readonly string[] => FACETS[facet];

/** Also searches `koreanLabel`, because many users type Korean while the window is in English. */
export function filterDesignReferences<Item extends ReferenceItem>(
  items: readonly Item[],
  filters: ReferenceFilters,
  search: string,
  koreanLabel: (tag: string) => string,
): Item[] {
  const facets = referenceFacets(filters);
  return items.filter(({ name, tags }) => {
    const isOfFacets = facets.every((facet) => {
      const chosen = filters[facet];
      return !chosen?.length || tags.some((tag) => chosen.includes(tag));
    });
    return isOfFacets && matchesQuery([name, ...tags.map(koreanLabel)].join(' '), search);
  });
}

/** Living rooms are also described with a balcony window on the right, as in most Korean apartments. */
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

/** Returns the tag itself if this version has no translation for it. */
export function tagLabel(tag: string, t: Translate): string {
  const isKnown = Object.values(FACETS).some((tags) => (tags as readonly string[]).includes(tag));
  return isKnown ? t(`library:designReferences.tags.${tag}` as 'library:designReferences.tags.living') : tag;
}
