import type { Point } from '../../../shared/board/model.ts';

/** In screen pixels. Wide enough for two labels side by side. */
const SPREAD_RADIUS = 28;

/** Moves pins at the same position apart in a circle, so that each can be clicked. */
export function spreadOverlappingPins(places: readonly Point[]): Point[] {
  const keyOf = ({ x, y }: Point) => `${Math.round(x)}:${Math.round(y)}`;
  const groups = Map.groupBy(places.keys(), (index) => keyOf(places[index] ?? { x: 0, y: 0 }));
  return places.map((place, index) => {
    const group = groups.get(keyOf(place)) ?? [];
    if (group.length < 2) return { x: 0, y: 0 };
    const angle = (2 * Math.PI * group.indexOf(index)) / group.length;
    // Adding zero converts -0 to 0.
    return {
      x: Math.round(Math.cos(angle) * SPREAD_RADIUS) + 0,
      y: Math.round(Math.sin(angle) * SPREAD_RADIUS) + 0,
    };
  });
}
