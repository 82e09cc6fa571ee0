/** Helpers for writing pictures as SVG. */
import { darker, lighter } from './colors.ts';

export type Point = readonly [x: number, y: number];

export function polygon(points: readonly Point[], fill: string, more = ''): string {
  // The numbers are rounded here, so callers can pass raw results of calculations. The text in
  // "more" goes into the tag unchanged and has to be complete attributes.
  return `<polygon points="${points.map(([x, y]) => `${round(x)},${round(y)}`).join(' ')}" fill="${fill}" ${more}/>`;
}

export function box(x: number, y: number, width: number, height: number, fill: string, radius = 0, more = ''): string {
  const place = `x="${round(x)}" y="${round(y)}" width="${round(width)}" height="${round(height)}"`;
  return `<rect ${place} rx="${round(radius)}" fill="${fill}" ${more}/>`;
}

export function oval(x: number, y: number, radiusX: number, radiusY: number, fill: string, more = ''): string {
  return `<ellipse cx="${round(x)}" cy="${round(y)}" rx="${round(radiusX)}" ry="${round(radiusY)}" fill="${fill}" ${more}/>`;
}

export function path(data: string, fill: string, more = ''): string {
  return `<path d="${data}" fill="${fill}" ${more}/>`;
}

export function line(from: Point, to: Point, color: string, width: number, more = ''): string {
  // Spreading both points gives the four numbers in the order x1, y1, x2, y2.
  const [x1, y1, x2, y2] = [...from, ...to].map(round);
  return `<line x1="${x1}" y1="${y1}" x2="${x2}" y2="${y2}" stroke="${color}" stroke-width="${round(width)}" ${more}/>`;
}

/** Draws the shadow of an object on the floor. */
export function shadow(x: number, y: number, radiusX: number, radiusY: number, strength = 0.32): string {
  // The oval is flattened and moved up, so most of it lies behind y. With y 100 and radiusY 20,
  // its center is at 93 and it reaches from 77 to 109. The picture must define a filter with the
  // id "soft".
  return oval(x, y - radiusY * 0.35, radiusX, radiusY * 0.8, '#1a1310', `opacity="${strength}" filter="url(#soft)"`);
}

/** Creates one gradient per color, which makes furniture look lit from above. */
export function createShades() {
  const made = new Map<string, string>();

  /** Returns a fill with the color's gradient. */
  function lit(color: string, depth = 0.22): string {
    // The color must start with "#", because the first character is cut off: "#9caa8b" with depth
    // 0.22 gives "lit9caa8b-22".
    const id = `lit${color.slice(1)}-${Math.round(depth * 100)}`;
    // The id is the key, so using a color again at the same depth doesn't add a second definition.
    made.set(
      id,
      `<linearGradient id="${id}" x1="0" y1="0" x2="0.25" y2="1"><stop offset="0" stop-color="${lighter(color, depth * 0.7)}"/><stop offset="0.45" stop-color="${color}"/><stop offset="1" stop-color="${darker(color, depth)}"/></linearGradient>`,
    );
    return `url(#${id})`;
  }

  // Call definitions after the last call of lit, because it joins only the gradients made so far.
  return { lit, definitions: () => [...made.values()].join('') };
}

export type Shades = ReturnType<typeof createShades>;

export function escapeText(text: string): string {
  // Control characters that XML forbids go first; tabs and line breaks stay. "&" has to be
  // replaced before "<" and ">", otherwise the "&" of "&lt;" would be escaped again.
  return text
    .replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f]|[\ud800-\udbff](?![\udc00-\udfff])/g, '')
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;');
}

function round(value: number): number {
  return Math.round(value * 10) / 10;
}
