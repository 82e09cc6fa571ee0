/** Moves option buttons up or down if they would cover other elements. How wide they are depends on their names. */
import { type RefObject, useLayoutEffect, useState } from 'react';
import type { VrOverlayKey, VrOverlayPosition } from '../../../../shared/vr/model.ts';

interface Size {
  width: number;
  height: number;
}

/**
 * In pixels, with x and y at the top left corner, unlike the shares from 0 to 1 in
 * VrOverlayPosition.
 */
type Area = Size & { x: number; y: number };
type Shifts = Readonly<Partial<Record<VrOverlayKey, number>>>;

/**
 * The order matters: group buttons are placed first, and toggle buttons then have to avoid them
 * too.
 */
const OPTIONS: readonly VrOverlayKey[] = ['globalGroupButtons', 'globalToggleButtons'];
const OBSTACLES: readonly VrOverlayKey[] = ['viewControls', 'leadFab', 'minimap'];
const GAP_PX = 8;

/** Returns the distances in pixels. */
export function useOptionShifts(
  stage: RefObject<HTMLElement | null>,
  positions: Readonly<Record<VrOverlayKey, VrOverlayPosition>>,
): Shifts {
  const [shifts, setShifts] = useState<Shifts>({});
  // Runs after every render, because each can add or remove overlays.
  useLayoutEffect(() => {
    const view = stage.current;
    if (!view) return;
    const elements = [...view.querySelectorAll<HTMLElement>('[data-overlay]')];
    const observer = new ResizeObserver(() => {
      const sizes = new Map(
        elements.map(({ dataset, offsetWidth: width, offsetHeight: height }) => [dataset.overlay, { width, height }]),
      );
      const next = shiftOptions({ width: view.clientWidth, height: view.clientHeight }, positions, sizes);
      // Keeping the held object when nothing changed lets React skip the render. A new object each
      // time would loop forever, because every render creates a new observer, and an observer
      // reports once as soon as it starts.
      setShifts((held) => (OPTIONS.every((key) => held[key] === next[key]) ? held : next));
    });
    for (const element of [view, ...elements]) observer.observe(element);
    return () => observer.disconnect();
  });
  return shifts;
}

export function shiftOptions(
  view: Size,
  positions: Readonly<Record<VrOverlayKey, VrOverlayPosition>>,
  sizes: ReadonlyMap<string | undefined, Size>,
): Shifts {
  // A share of 0.5 for a 200 pixel wide element in a 1000 pixel wide view gives x = 400, which
  // centres it. Elements that are absent or have no size give an empty list and block nothing.
  const areaOf = (key: VrOverlayKey): Area[] => {
    const { width, height } = sizes.get(key) ?? { width: 0, height: 0 };
    const { x, y } = positions[key];
    return width && height ? [{ x: x * (view.width - width), y: y * (view.height - height), width, height }] : [];
  };
  const taken = OBSTACLES.flatMap(areaOf);
  const shifts: Partial<Record<VrOverlayKey, number>> = {};
  for (const key of OPTIONS) {
    for (const area of areaOf(key)) {
      const y = nearestFreeRow(area, taken, view.height);
      shifts[key] = Math.round(y - area.y);
      // Added at its new row, so that the next group avoids where this one ends up.
      taken.push({ ...area, y });
    }
  }
  return shifts;
}

/**
 * Tries the rows directly above and below each taken area and picks the nearest free one inside
 * the view. For a row at 350 with height 40, blocked by an equal area, these are 302 and 398; on a
 * tie the upper one wins, as it is listed first. If no row fits, the area stays where it is.
 */
function nearestFreeRow(area: Area, taken: readonly Area[], viewHeight: number): number {
  const isFree = (y: number) => !taken.some((other) => overlaps({ ...area, y }, other));
  if (isFree(area.y)) return area.y;
  const rows = taken.flatMap((other) => [other.y - GAP_PX - area.height, other.y + other.height + GAP_PX]);
  return (
    rows
      .filter((y) => y >= 0 && y + area.height <= viewHeight && isFree(y))
      .sort((first, second) => Math.abs(first - area.y) - Math.abs(second - area.y))[0] ?? area.y
  );
}

/**
 * Areas that merely touch at an edge don't count as overlapping.
 */
function overlaps(first: Area, second: Area): boolean {
  return (
    first.x < second.x + second.width &&
    second.x < first.x + first.width &&
    first.y < second.y + second.height &&
    second.y < first.y + first.height
  );
}
