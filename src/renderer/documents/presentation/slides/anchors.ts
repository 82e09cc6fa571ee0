import type { ElementAnchor, ElementTransform } from '../model/elements.ts';

/** The counter is never reset, so that ids are unique within a window or worker. */
let elementCount = 0;

export function makeElementId(prefix: string): string {
  return `${prefix}_${(elementCount++).toString(36)}`;
}

/** The anchor of elements that are not top-level elements of the slide. */
export function noAnchor(spIndex = -1): ElementAnchor {
  return { spIndex, originalXml: '', range: [0, 0] };
}

export function noTransform(): ElementTransform {
  return { offset: { x: 0, y: 0, cx: 0, cy: 0 }, rot: 0, flipH: false, flipV: false };
}
