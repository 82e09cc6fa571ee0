import type { Point } from '../../../shared/board/model.ts';

/** In pixels of the screen. Wide enough for two labels beside each other. */
const SPREAD_RADIUS = 28;

/** Pins at the same place are moved apart in a circle, so that each can be clicked. */
export function spreadOverlappingPins(places: readonly Point[]): Point[] {
  const keyOf = ({ x, y }: Point) => `${Math.round(x)}:${Math.round(y)}`;
  const groups = Map.groupBy(places.keys(), (index) => keyOf(places[index] ?? { x: 0, y: 0 }));
  return places.map((place, index) => {
    const group = groups.get(keyOf(place)) ?? [];
    if (group.length < 2) return { x: 0, y: 0 };
    const angle = (2 * Math.PI * group.indexOf(index)) / group.length;
    // Adding zero turns -0 into 0.
    return {
      x: Math.round(Math.cos(angle) * SPREAD_RADIUS) + 0,
      y: Math.round(Math.sin(angle) * SPREAD_RADIUS) + 0,
    };
  });
}
