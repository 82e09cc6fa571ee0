/** Layouts with one column for each node. */
import { type DiagramShape, lightenColor, lightenFill, plainColor } from '../diagramShapes.ts';
import { fitSmartArtTextSize, smartArtLineSize } from '../textSizes.ts';
import {
  DARK_TEXT,
  type Diagram,
  type DiagramLayout,
  descendantLines,
  descendantTexts,
  firstColor,
  ownLines,
  pieceOf,
} from './diagram.ts';

/** Headers with the steps below them, joined by dots. */
export const colProcess: DiagramLayout = (diagram) => {
  const { nodes, w, h, fillOf } = diagram;
  const gap = 0.045 * w;
  const width = pieceOf(w, nodes.length, gap);
  const most = Math.max(...nodes.map(({ children }) => children.length));
  if (most === 0) return plainColumns(diagram, width, gap);
  const height = 0.78 * h;
  const top = (h - height) * 0.55;
  const box = height / (1 + 1.48 * most);
  const between = 0.48 * box;
  const dot = 0.14 * box;
  return nodes.flatMap((node, index): DiagramShape[] => {
    const x = index * (width + gap);
    const fill = fillOf(node, index);
    const headerSize = fitSmartArtTextSize(0.9 * box, width, node.texts, 26);
    const steps = node.children.flatMap((child, place): DiagramShape[] => {
      const y = top + box + place * (between + box) + between;
      const size = fitSmartArtTextSize(0.7 * box, width, child.texts, 17);
      const middle = { x: x + (width - dot) / 2, y: y - (between + dot) / 2 };
      return [
        { ...middle, cx: dot, cy: dot, prst: 'ellipse', fill },
        {
          x,
          y,
          cx: width,
          cy: box,
          prst: 'roundRect',
          adj: 8000,
          fill: lightenFill(fill, 0.25),
          textColor: '#404040',
          lines: ownLines(child, size),
        },
      ];
    });
    return [{ x, y: top, cx: width, cy: box, fill, lines: ownLines(node, headerSize) }, ...steps];
  });
};

function plainColumns({ nodes, h, fillOf }: Diagram, columnWidth: number, gap: number): DiagramShape[] {
  const width = Math.min(columnWidth, 1.5 * h);
  return nodes.map((node, index) => ({
    x: index * (columnWidth + gap) + (columnWidth - width) / 2,
    y: 0.06 * h,
    cx: width,
    cy: 0.88 * h,
    prst: 'roundRect',
    adj: 10_000,
    fill: lightenFill(fillOf(node, index), 0.22),
    textColor: '#000000',
    anchor: 't',
    lines: ownLines(node, fitSmartArtTextSize(0.25 * h, width, node.texts, 22)),
  }));
}

export const columns: DiagramLayout = ({ nodes, w, h, fillOf }) => {
  const gap = 0.055 * h;
  const height = 0.92 * h;
  const width = Math.min(pieceOf(w, nodes.length, gap), height * 0.52);
  const left = (w - nodes.length * width - (nodes.length - 1) * gap) / 2;
  const header = height * 0.18;
  const body = height - header - 0.01 * h;
  return nodes.flatMap((node, index): DiagramShape[] => {
    const fill = fillOf(node, index);
    const place = { x: left + index * (width + gap), cx: width };
    const headerSize = smartArtLineSize(header, node.texts.length, 20);
    const bodySize = smartArtLineSize(body, descendantTexts(node).length, 16);
    return [
      { ...place, y: 0.04 * h, cy: header, fill, lines: ownLines(node, headerSize) },
      {
        ...place,
        y: 0.05 * h + header,
        cy: body,
        fill: lightenFill(fill, 0.2),
        textColor: DARK_TEXT,
        align: 'l',
        anchor: 't',
        lines: descendantLines(node, bodySize),
      },
    ];
  });
};

/** The first node heads a row of its children, or of the other nodes. */
export const tableList: DiagramLayout = ({ nodes, w, h, fillOf }) => {
  const [header, ...others] = nodes;
  if (!header) return [];
  const items = header.children.length > 0 ? header.children : others;
  const gap = 0.012 * w;
  const width = pieceOf(w, items.length, gap);
  const height = 0.62 * h;
  const fill = fillOf(header, 0);
  const headerLines = ownLines(header, smartArtLineSize(0.28 * h, header.texts.length));
  return [
    { x: 0, y: 0, cx: w, cy: 0.28 * h, fill, lines: headerLines },
    ...items.map((item, index) => ({
      x: index * (width + gap),
      y: 0.292 * h,
      cx: width,
      cy: height,
      fill: fillOf(item, index + 1),
      lines: ownLines(item, smartArtLineSize(height, item.texts.length)),
    })),
    { x: 0, y: 0.945 * h, cx: w, cy: 0.055 * h, fill },
  ];
};

export const hierarchy: DiagramLayout = ({ nodes, w, h, fillOf }) => {
  const gap = 0.03 * w;
  const width = pieceOf(w, nodes.length, gap);
  return nodes.flatMap((node, index): DiagramShape[] => {
    const x = index * (width + gap);
    const size = smartArtLineSize(0.42 * h, node.texts.length);
    const childGap = 0.04 * width;
    const childWidth = pieceOf(width, node.children.length, childGap);
    return [
      {
        x: x + 0.06 * width,
        y: 0,
        cx: 0.88 * width,
        cy: 0.42 * h,
        prst: 'roundRect',
        fill: fillOf(node, index),
        lines: ownLines(node, size),
      },
      ...node.children.map((child, place) => ({
        x: x + place * (childWidth + childGap),
        y: 0.52 * h,
        cx: childWidth,
        cy: 0.48 * h,
        prst: 'roundRect',
        fill: fillOf(child, index),
        lines: ownLines(child, smartArtLineSize(0.48 * h, child.texts.length, 20)),
      })),
    ];
  });
};

/** Cards with a title on their corner and arrows between them. */
export const procCards: DiagramLayout = ({ nodes, w, h, fillOf }) => {
  const gap = 0.1 * w;
  const width = pieceOf(w, nodes.length, gap);
  const height = Math.min(0.5 * h, 1.1 * width);
  const top = (h - height) / 2;
  const title = 0.42 * height;
  const bodyTop = 0.62 * title;
  const arrow = { cx: 0.55 * gap, cy: 0.45 * title };
  return nodes.flatMap((node, index): DiagramShape[] => {
    const x = index * (width + gap);
    const fill = fillOf(node, index);
    const color = plainColor(fill);
    const bodySize = smartArtLineSize(height - title, 1.6 * descendantTexts(node).length, 15);
    const card: DiagramShape[] = [
      {
        x,
        y: top,
        cx: 0.62 * width,
        cy: title,
        prst: 'roundRect',
        fill,
        align: 'l',
        lines: ownLines(node, smartArtLineSize(title, node.texts.length, 18)),
      },
      {
        x: x + 0.14 * width,
        y: top + bodyTop,
        cx: 0.66 * width,
        cy: height - bodyTop,
        prst: 'roundRect',
        stroke: color,
        textColor: DARK_TEXT,
        align: 'l',
        anchor: 't',
        lines: descendantLines(node, bodySize),
      },
    ];
    if (index === nodes.length - 1) return card;
    const place = { x: x + width + (gap - arrow.cx) / 2, y: top + 0.28 * title };
    return [...card, { ...place, ...arrow, prst: 'rightArrow', fill: lightenFill({ color }, 0.45) }];
  });
};

/** A banner with room for a picture above each text. */
export const pictureList: DiagramLayout = (diagram) => {
  const { nodes, w, h, fillOf } = diagram;
  const gap = 0.03 * w;
  const width = pieceOf(w - 0.04 * w, nodes.length, gap);
  const banner = 0.44 * h;
  const textTop = banner + 0.02 * h;
  const textHeight = h - textTop;
  const light = (share: number) => ({ color: lightenColor(firstColor(diagram), share) });
  return [
    { x: 0, y: 0, cx: w, cy: banner, prst: 'roundRect', fill: light(0.25) },
    ...nodes.flatMap((node, index): DiagramShape[] => {
      const x = 0.02 * w + index * (width + gap);
      const size = smartArtLineSize(textHeight, node.texts.length + descendantTexts(node).length, 18);
      return [
        { x, y: 0.12 * banner, cx: width, cy: 0.76 * banner, prst: 'roundRect', fill: light(0.12) },
        {
          x,
          y: textTop,
          cx: width,
          cy: textHeight,
          prst: 'roundRect',
          fill: fillOf(node, index),
          align: 'l',
          anchor: 't',
          lines: [...ownLines(node, size), ...descendantLines(node, 0.85 * size)],
        },
      ];
    }),
  ];
};

/** All nodes, each followed by its children, as one chain of arrows. */
export const chevronRow: DiagramLayout = ({ nodes, w, h, fillOf }) => {
  const items = nodes.flatMap((node) => [node, ...node.children]);
  const count = items.length;
  const height = Math.min(0.34 * h, (w / (count - 0.18 * (count - 1))) * 0.42);
  const width = height / 0.42;
  const step = 0.82 * width;
  const left = (w - width - step * (count - 1)) / 2;
  return items.map((item, index) => ({
    x: left + index * step,
    y: (h - height) / 2,
    cx: width,
    cy: height,
    prst: 'chevron',
    fill: fillOf(item, index),
    lines: ownLines(item, smartArtLineSize(height, item.texts.length, 20)),
  }));
};

/** One long arrow that carries the texts of all nodes. */
export const ruleArrow: DiagramLayout = ({ nodes, w, h, fillOf }) => {
  const [first] = nodes;
  if (!first) return [];
  const height = 0.9 * h;
  const head = Math.min(0.255 * w, 0.554 * height);
  const band = 0.404 * height;
  const width = (w - head) / nodes.length;
  return [
    {
      x: 0,
      y: (h - height) / 2,
      cx: w,
      cy: height,
      prst: 'rightArrow',
      fill: fillOf(first, 0),
      adj: { adj1: 40_400, adj2: (head / Math.min(w, height)) * 100_000 },
    },
    ...nodes.map((node, index) => ({
      x: index * width,
      y: (h - band) / 2,
      cx: width,
      cy: band,
      lines: ownLines(node, smartArtLineSize(band, node.texts.length, 26), true),
    })),
  ];
};
