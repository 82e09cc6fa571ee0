/** Layouts with one row for each node. */
import { type DiagramShape, lightenFill, plainColor } from '../diagramShapes.ts';
import { fitSmartArtTextSize, smartArtLineSize } from '../textSizes.ts';
import {
  DARK_TEXT,
  type DiagramLayout,
  descendantLines,
  descendantTexts,
  firstColor,
  ownLines,
  pieceOf,
} from './diagram.ts';

export const stacked: DiagramLayout = ({ nodes, w, h, fillOf }) => {
  const gap = 0.06 * h;
  const height = pieceOf(h, nodes.length, gap);
  return nodes.map((node, index) => {
    const size = smartArtLineSize(height, node.texts.length + descendantTexts(node).length);
    return {
      x: 0,
      y: index * (height + gap),
      cx: w,
      cy: height,
      prst: 'roundRect',
      align: 'l',
      fill: fillOf(node, index),
      lines: [...ownLines(node, size, true), ...descendantLines(node, 0.8 * size)],
    };
  });
};

/** A label on the left of each row, with its details beside it. */
export const sideList: DiagramLayout = ({ nodes, w, h, fillOf }) => {
  const gap = 0.045 * h;
  const height = Math.min(pieceOf(0.98 * h, nodes.length, gap), 0.2 * h);
  return nodes.flatMap((node, index): DiagramShape[] => {
    const y = 0.02 * h + index * (height + gap);
    const fill = fillOf(node, index);
    const details = descendantTexts(node).length;
    const body: DiagramShape = {
      x: 0.2 * w,
      y,
      cx: 0.38 * w,
      cy: height,
      fill: lightenFill(fill, 0.16),
      align: 'l',
      textColor: DARK_TEXT,
      lines: descendantLines(node, smartArtLineSize(height, details, 15)),
    };
    const lines = ownLines(node, smartArtLineSize(height, node.texts.length, 20));
    const label: DiagramShape = { x: 0, y, cx: 0.205 * w, cy: height, prst: 'roundRect', fill, lines };
    return details > 0 ? [body, label] : [label];
  });
};

/** Each row is further to the right, with an arrow down to the next. */
export const stepped: DiagramLayout = ({ nodes, w, h, fillOf }) => {
  const gap = 0.055 * h;
  const height = pieceOf(h, nodes.length, gap);
  const width = 0.62 * w;
  const shift = nodes.length > 1 ? (w - width) / (nodes.length - 1) : 0;
  const arrow = { cx: 0.95 * gap * 1.1, cy: 0.95 * gap };
  return nodes.flatMap((node, index): DiagramShape[] => {
    const x = index * shift;
    const y = index * (height + gap);
    const fill = fillOf(node, index);
    const texts = [...node.texts, ...descendantTexts(node)];
    const size = fitSmartArtTextSize(height, width, texts, 16);
    const lines = texts.map((text) => ({ text, lvl: 0, sizePt: size }));
    const box: DiagramShape = { x, y, cx: width, cy: height, fill, align: 'l', lines };
    if (index === nodes.length - 1) return [box];
    const place = { x: x + 0.78 * width - arrow.cx / 2, y: y + height + 0.025 * gap };
    const arrowFill = 'color' in fill ? lightenFill(fill, 0.45) : { color: '#BFBFBF' };
    return [box, { ...arrow, ...place, prst: 'downArrow', fill: arrowFill }];
  });
};

/** An arrow pointing down at the left of each row. */
export const chevronList: DiagramLayout = ({ nodes, w, h, fillOf }) => {
  const gap = 0.045 * h;
  const height = pieceOf(h, nodes.length, gap);
  const band = Math.min(0.16 * w, 0.75 * height);
  const bodyLeft = 1.2 * band;
  return nodes.flatMap((node, index): DiagramShape[] => {
    const y = index * (height + gap);
    const fill = fillOf(node, index);
    const details = descendantTexts(node);
    const bodySize = fitSmartArtTextSize(0.92 * height, 0.94 * (w - bodyLeft), details, 13);
    return [
      // The arrow is rotated by 90 degrees, so the width and height of its box are swapped.
      {
        x: (band - height) / 2,
        y: y + (height - band) / 2,
        cx: height,
        cy: band,
        prst: 'chevron',
        rot: 5_400_000,
        fill,
      },
      {
        x: 0,
        y,
        cx: band,
        cy: height,
        lines: ownLines(node, fitSmartArtTextSize(0.9 * height, 0.85 * band, node.texts, 13)),
      },
      {
        x: bodyLeft,
        y,
        cx: w - bodyLeft,
        cy: height,
        prst: 'roundRect',
        adj: 10_000,
        align: 'l',
        fill: { color: '#FFFFFF' },
        stroke: plainColor(fill, '#999999'),
        textColor: DARK_TEXT,
        lines: descendantLines(node, bodySize),
      },
    ];
  });
};

export const strips: DiagramLayout = ({ nodes, w, h, fillOf }) => {
  const gap = 0.05 * h;
  const height = pieceOf(h, nodes.length, gap);
  return nodes.map((node, index) => ({
    x: 0.2 * w,
    y: index * (height + gap),
    cx: 0.45 * w,
    cy: height,
    align: 'l',
    stroke: plainColor(fillOf(node, index)),
    textColor: DARK_TEXT,
    lines: ownLines(node, smartArtLineSize(height, 1.4 * node.texts.length, 24)),
  }));
};

/** Framed details with the title on the upper edge of the frame. */
export const boxList: DiagramLayout = ({ nodes, w, h, fillOf }) => {
  const pitch = h / Math.max(nodes.length, 1);
  const titleHeight = 0.7 * pitch;
  const bodyHeight = 0.63 * pitch;
  return nodes.flatMap((node, index): DiagramShape[] => {
    const y = (index + 0.04) * pitch;
    const fill = fillOf(node, index);
    const titleSize = smartArtLineSize(titleHeight, 2 * node.texts.length, 14);
    const bodySize = smartArtLineSize(bodyHeight, descendantTexts(node).length, 16);
    return [
      {
        x: 0.053 * w,
        y,
        cx: 0.692 * w,
        cy: titleHeight,
        prst: 'roundRect',
        fill,
        align: 'l',
        lines: ownLines(node, titleSize),
      },
      {
        x: 0,
        y: y + titleHeight / 2,
        cx: w,
        cy: bodyHeight,
        stroke: plainColor(fill),
        textColor: DARK_TEXT,
        align: 'l',
        anchor: 't',
        lines: descendantLines(node, bodySize),
      },
    ];
  });
};

/** Bands that point down to the next one, with the children of each side by side in it. */
export const arrowBands: DiagramLayout = (diagram) => {
  const { nodes, w, h, colorsOf } = diagram;
  const steps = nodes.length - 1;
  const height = h / (1 + 1.538 * steps - 0.015 * steps);
  const colors = colorsOf('node1');
  const childFill = colorsOf('fgAccFollowNode1')[0];
  const white = '#FFFFFF';
  const bands = nodes.map((node, index) => {
    const isLast = index === steps;
    const bandHeight = isLast ? height : 1.538 * height;
    const hasChildren = node.children.length > 0;
    const labelShare = isLast ? (hasChildren ? 0.54 : 1) : hasChildren ? 0.351 : 0.65;
    const y = index * (1.538 - 0.015) * height;
    return { node, isLast, y, bandHeight, labelHeight: labelShare * bandHeight };
  });
  const labelSize = Math.min(
    ...bands.map(({ node, labelHeight }) => node.sizePt ?? fitSmartArtTextSize(0.78 * labelHeight, w, node.texts, 65)),
  );
  const children = bands.flatMap(({ node, isLast, y, bandHeight }) => {
    const cx = w / node.children.length;
    const cy = (isLast ? 0.46 : 0.299) * bandHeight;
    return node.children.map((child, index) => ({
      child,
      box: { x: index * cx, y: y + (isLast ? 0.52 : 0.351) * bandHeight, cx, cy },
    }));
  });
  const childSize = Math.min(
    ...children.map(({ child, box }) => child.sizePt ?? fitSmartArtTextSize(0.8 * box.cy, box.cx, child.texts, 65)),
  );
  return [
    ...bands.map(({ node, isLast, y, bandHeight }): DiagramShape => {
      const color = (isLast ? undefined : colors[1]) ?? colors[0] ?? firstColor(diagram);
      const fill = node.ownFill ? { xml: node.ownFill } : { color };
      return { x: 0, y, cx: w, cy: bandHeight, prst: isLast ? 'rect' : 'downArrowCallout', fill, stroke: white };
    }),
    ...children.map(
      ({ child, box }): DiagramShape => ({
        ...box,
        stroke: white,
        textColor: '#000000',
        lines: ownLines(child, childSize),
        fill: childFill ? { color: childFill } : lightenFill({ color: firstColor(diagram) }, 0.35),
      }),
    ),
    ...bands.map(({ node, y, labelHeight }) => ({ x: 0, y, cx: w, cy: labelHeight, lines: ownLines(node, labelSize) })),
  ];
};
