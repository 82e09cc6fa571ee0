/** Layouts around a center, and the pyramid. */
import { type DiagramShape, lightenFill } from '../diagramShapes.ts';
import { smartArtLineSize } from '../textSizes.ts';
import { DARK_TEXT, type Diagram, type DiagramLayout, descendantLines, firstColor, ownLines } from './diagram.ts';

const POINT = 12_700;
const TURN = Math.PI * 2;

/** Arrows that point to the center. */
export const arrowRing: DiagramLayout = ({ nodes, w, h, fillOf }) => {
  const count = Math.max(nodes.length, 1);
  const radius = Math.min(w, h) / 2;
  const length = radius * Math.min(0.98, 4.66 / count);
  const width = length * Math.min(1.8, Math.max(0.8, 0.885 + (count - 3) * 0.055));
  const size = Math.max(5, Math.min(20, 2 + (length / POINT) * 0.08));
  return nodes.map((node, index) => {
    const degrees = -90 + (index * 360) / count;
    const angle = (degrees / 360) * TURN;
    const center = {
      x: w / 2 + (radius - length / 2) * Math.cos(angle),
      y: h / 2 + (radius - length / 2) * Math.sin(angle),
    };
    return {
      x: center.x - width / 2,
      y: center.y - length / 2,
      cx: width,
      cy: length,
      prst: 'downArrow',
      adj: { adj1: 50_000, adj2: 32_000 },
      rot: (degrees + 90) * 60_000,
      fill: fillOf(node, index),
      lines: ownLines(node, size),
    };
  });
};

/** From the top left, clockwise. */
const QUADRANTS = [
  { right: -1, down: -1, start: 10_800_000 },
  { right: 1, down: -1, start: 16_200_000 },
  { right: 1, down: 1, start: 0 },
  { right: -1, down: 1, start: 5_400_000 },
];

/** Four quarters of a circle, each with its details in a corner of the frame. */
export const cycleMatrix: DiagramLayout = (diagram) => {
  const { w, h } = diagram;
  const radius = 0.44 * h;
  const size = Math.max(10, Math.min(24, (radius / POINT) * 0.115));
  const quarters = QUADRANTS.flatMap((quadrant, index) => {
    const node = diagram.nodes[index];
    if (!node) return [];
    const fill = node.ownFill ? { xml: node.ownFill } : { color: firstColor(diagram) };
    return [{ ...quadrant, node, fill }];
  });
  const hole = 0.07 * h;
  return [
    ...quarters.map(({ right, down, node, fill }): DiagramShape => {
      const box = { cx: 0.333 * w, cy: 0.316 * h };
      const place = { x: right < 0 ? 0.064 * w : w - 0.064 * w - box.cx, y: down < 0 ? 0 : h - box.cy };
      const lines = descendantLines(node, Math.max(8, Math.min(12, 0.45 * size)));
      return {
        ...place,
        ...box,
        prst: 'roundRect',
        adj: 9000,
        fill: { color: '#FFFFFF' },
        stroke: fill,
        textColor: '#000000',
        align: 'l',
        anchor: 't',
        lines,
      };
    }),
    ...quarters.flatMap(({ right, down, start, node, fill }): DiagramShape[] => {
      const center = { x: w / 2 + right * 0.015 * h, y: h / 2 + down * 0.015 * h };
      const label = { cx: 0.9 * radius, cy: size * POINT * 1.6 };
      const middle = { x: center.x + (right * radius) / 2, y: center.y + (down * radius) / 2 };
      return [
        {
          x: center.x - radius,
          y: center.y - radius,
          cx: 2 * radius,
          cy: 2 * radius,
          prst: 'pie',
          adj: { adj1: start, adj2: start + 5_400_000 },
          fill,
        },
        { x: middle.x - label.cx / 2, y: middle.y - label.cy / 2, ...label, lines: ownLines(node, size) },
      ];
    }),
    {
      x: w / 2 - hole,
      y: h / 2 - hole,
      cx: 2 * hole,
      cy: 2 * hole,
      prst: 'donut',
      adj: 28_000,
      fill: { color: '#FFFFFF' },
    },
  ];
};

export const cycle: DiagramLayout = (diagram) => {
  if (diagram.layoutId.startsWith('radial')) return radial(diagram);
  const { nodes, w, h, fillOf } = diagram;
  const width = Math.min(w / 3.6, h / 2.6);
  const height = 0.6 * width;
  return nodes.map((node, index) => {
    const { x, y } = onEllipse(index, nodes.length, w / 2 - width / 2, h / 2 - 0.3 * width);
    return {
      x: w / 2 + x - width / 2,
      y: h / 2 + y - height / 2,
      cx: width,
      cy: height,
      prst: 'roundRect',
      fill: fillOf(node, index),
      lines: ownLines(node, smartArtLineSize(height, node.texts.length, 18)),
    };
  });
};

/** The first node in the middle, its children or the other nodes around it. */
function radial(diagram: Diagram): DiagramShape[] {
  const { nodes, w, h } = diagram;
  const [center, ...others] = nodes;
  if (!center) return [];
  const satellites = center.children.length > 0 ? center.children : others;
  const side = Math.min(w, h);
  const fill = lightenFill({ color: firstColor(diagram) }, 0.45);
  const circle = (node: (typeof nodes)[number], at: { x: number; y: number }, radius: number, maximum: number) => ({
    x: w / 2 + at.x - radius,
    y: h / 2 + at.y - radius,
    cx: 2 * radius,
    cy: 2 * radius,
    prst: 'ellipse',
    fill,
    textColor: DARK_TEXT,
    lines: ownLines(node, smartArtLineSize(2 * radius, 1.6 * node.texts.length, maximum)),
  });
  const distance = 0.28 * side + 0.82 * 0.17 * side;
  return [
    ...satellites.map((node, index) =>
      circle(node, onEllipse(index, satellites.length, distance, distance), 0.17 * side, 20),
    ),
    circle(center, { x: 0, y: 0 }, 0.28 * side, 26),
  ];
}

/** Clockwise from the top, seen from the center. */
function onEllipse(index: number, count: number, radiusX: number, radiusY: number): { x: number; y: number } {
  const angle = (index / count) * TURN - TURN / 4;
  return { x: radiusX * Math.cos(angle), y: radiusY * Math.sin(angle) };
}

export const pyramid: DiagramLayout = ({ nodes, w, h, fillOf }) => {
  const base = Math.min(0.62 * w, 1.05 * h);
  const height = h / nodes.length;
  return nodes.map((node, index) => {
    const width = (base * (index + 1)) / nodes.length;
    const slope = (base / (2 * nodes.length) / Math.min(width, height)) * 100_000;
    return {
      x: (w - width) / 2,
      y: index * height,
      cx: width,
      cy: height,
      fill: fillOf(node, index),
      ...(index === 0 ? { prst: 'triangle' } : { prst: 'trapezoid', adj: slope }),
      textColor: DARK_TEXT,
      lines: ownLines(node, smartArtLineSize(height, node.texts.length, 22)),
    };
  });
};
