import type { ElementAnchor, ElementTransform } from '../model/elements.ts';

/** Counts on for the whole life of the page or worker, so that no two elements ever share an id. */
let elementCount = 0;

export function makeElementId(prefix: string): string {
  return `${prefix}_${(elementCount++).toString(36)}`;
}

/** For what has no place of its own among the top-level elements of the slide. */
export function noAnchor(spIndex = -1): ElementAnchor {
  return { spIndex, originalXml: '', range: [0, 0] };
}

export function noTransform(): ElementTransform {
  return { offset: { x: 0, y: 0, cx: 0, cy: 0 }, rot: 0, flipH: false, flipV: false };
}
