/** Draws the outside of a house, with the material that the prompt asks for. */
import { darker, lighter } from './colors.ts';
import { backWall } from './surfaces.ts';
import { box, line, oval, path, polygon, type Shades, shadow } from './svg.ts';
import type { RoomDescription } from './words.ts';

interface FacadeRequest {
  width: number;
  height: number;
  /**
   * The basic length of the drawing. Sizes are multiples of it, so the house scales as a whole.
   */
  unit: number;
  description: RoomDescription;
  shades: Shades;
  /**
   * Called once per drawing, for the size of the tree in front on the right.
   */
  random: () => number;
}

/**
 * Returns SVG elements without a root. The surrounding document must define `sky`, `wall-light`
 * and `soft`, which are referenced here by id.
 */
export function drawFacade({ width, height, unit: u, description, shades: { lit }, random }: FacadeRequest): string {
  const { looks, accent, light } = description;
  // The wall material wins over the accent, and cream paint is the last resort.
  const skin = looks.wall ?? accent ?? { color: '#e8e3d9', finish: 'paint' as const };
  const wood = skin.finish === 'wood' ? '#8c6243' : '#b48a5e';
  // The y position where the house meets the lawn. With a height of 600 and a unit of 50, the lawn
  // takes the larger of 95 and 120, so the ground is at 480.
  const ground = height - Math.max(1.9 * u, height * 0.2);
  const center = width / 2;
  // Every light other than day makes the windows glow warmly.
  const glass = light === 'day' ? '#9fb7c2' : '#ffd48a';

  // Takes the four edges of a wall, while `box` wants a width and a height. The second layer puts
  // the light over the material.
  const clad = (left: number, top: number, right: number, bottom: number) => {
    const shape = { width: right, height, unit: u, eye: [center, ground] as const, corner: { x: left, top, bottom } };
    return backWall(shape, skin) + box(left, top, right - left, bottom - top, 'url(#wall-light)');
  };
  // The frame is a larger dark box behind the glass, 0.07 units wider on each side. Three panes
  // need two bars, at one and two thirds of the width. The pale reflection appears only by day.
  const pane = (x: number, y: number, wide: number, high: number, panes: number) =>
    [
      box(x - 0.07 * u, y - 0.07 * u, wide + 0.14 * u, high + 0.14 * u, '#37322d'),
      box(x, y, wide, high, lit(glass, 0.3)),
      light === 'day'
        ? polygon(
            [
              [x + wide * 0.1, y],
              [x + wide * 0.34, y],
              [x + wide * 0.16, y + high],
              [x, y + high],
              [x, y + high * 0.5],
            ],
            '#ffffff',
            'opacity="0.2"',
          )
        : '',
      ...Array.from({ length: panes - 1 }, (_, index) =>
        line([x + (wide * (index + 1)) / panes, y], [x + (wide * (index + 1)) / panes, y + high], '#37322d', 0.06 * u),
      ),
    ].join('');
  const tree = (x: number, size: number, color: string) =>
    [
      shadow(x, ground + 0.2 * u, size * u, 0.16 * u),
      line([x, ground + 0.15 * u], [x, ground - 2.2 * size * u], '#5d4a3a', 0.14 * size * u),
      ...Array.from({ length: 11 }, (_, index) => {
        // Each leaf oval turns by 2.4 radians, about 137 degrees, so that successive ones don't
        // line up.
        const angle = index * 2.4;
        // The square root spreads the ovals evenly over the crown. Without it they would crowd in
        // the middle.
        const reach = Math.sqrt(index / 11) * 0.95 * size * u;
        // Every third oval, beginning with the one in the center, is lighter than the rest.
        return oval(
          x + Math.cos(angle) * reach,
          ground - 2.9 * size * u + Math.sin(angle) * reach * 0.85,
          0.55 * size * u,
          0.5 * size * u,
          index % 3 ? lit(color, 0.3) : lighter(color, 0.12),
        );
      }),
    ].join('');

  // The upper floor juts out 1 unit beyond the lower one on the right and starts 2.3 units further
  // in on the left, where the lower floor gets a roof edge of its own.
  const upper = { left: center - 1.6 * u, right: center + 3.9 * u, top: ground - 5.1 * u, bottom: ground - 2.65 * u };
  const lower = { left: center - 3.9 * u, right: center + 2.9 * u, top: ground - 2.6 * u, bottom: ground };
  // Later shapes cover earlier ones, so the order runs from back to front: sky, hills, rear tree,
  // lawn, lower floor, upper floor with its shadow, path, front tree and bushes.
  return [
    box(0, 0, width, height, 'url(#sky)'),
    light === 'night'
      ? ''
      : oval(width * 0.2, height * 0.18, 1.8 * u, 0.24 * u, '#ffffff', 'opacity="0.5" filter="url(#soft)"'),
    oval(width * 0.12, ground + 0.2 * u, 4 * u, 1.5 * u, '#8a9a86', 'opacity="0.55"'),
    oval(width * 0.95, ground + 0.2 * u, 4.4 * u, 1.9 * u, '#7d8f7b', 'opacity="0.55"'),
    tree(center - 4.9 * u, 1.05, '#5f7f55'),
    box(0, ground, width, height - ground, lit(light === 'night' ? '#3f4d3d' : '#93a376', 0.25)),
    shadow(center, ground + 0.1 * u, 4.6 * u, 0.22 * u, 0.5),
    clad(lower.left, lower.top, lower.right, lower.bottom),
    pane(lower.left + 0.55 * u, ground - 2.1 * u, 3.1 * u, 2 * u, 3),
    box(center + 0.35 * u, ground - 2.1 * u, 0.95 * u, 2.1 * u, lit(looks.main?.color ?? wood, 0.25)),
    box(center + 1.12 * u, ground - 1.2 * u, 0.05 * u, 0.4 * u, '#2c2723'),
    box(center + 1.75 * u, ground - 1.9 * u, 0.75 * u, 1.2 * u, lit(glass, 0.3)),
    clad(upper.left, upper.top, upper.right, upper.bottom),
    box(
      upper.left,
      upper.bottom - 0.02 * u,
      upper.right - upper.left,
      0.3 * u,
      '#1a1310',
      0,
      'opacity="0.35" filter="url(#soft)"',
    ),
    pane(upper.left + 0.5 * u, upper.top + 0.55 * u, 2.2 * u, 1.35 * u, 2),
    pane(upper.left + 3.5 * u, upper.top + 0.55 * u, 1.4 * u, 1.35 * u, 1),
    box(upper.left - 0.22 * u, upper.top - 0.16 * u, upper.right - upper.left + 0.44 * u, 0.18 * u, darker(wood, 0.35)),
    box(lower.left - 0.2 * u, lower.top - 0.12 * u, upper.left - lower.left + 0.2 * u, 0.14 * u, darker(wood, 0.35)),
    path(
      `M${center + 0.3 * u} ${ground} h${1.05 * u} l${1.4 * u} ${height - ground} h${-3.4 * u} Z`,
      lit('#cfc7b8', 0.2),
    ),
    tree(Math.min(width - 0.9 * u, center + 5.1 * u), 0.78 + random() * 0.15, '#6d8a5c'),
    ...[-3.5, -2.9, -2.2, 2.5, 3.1].map((at, index) =>
      oval(center + at * u, ground + 0.05 * u, 0.42 * u, (0.3 + (index % 2) * 0.08) * u, lit('#5c7a50', 0.3)),
    ),
  ].join('');
}
