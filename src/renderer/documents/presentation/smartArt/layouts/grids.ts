import { lightenFill, plainColor } from '../diagramShapes.ts';
import { fitSmartArtTextSize, smartArtLineSize } from '../textSizes.ts';
import {
  DARK_TEXT,
  type Diagram,
  type DiagramLayout,
  descendantLines,
  descendantTexts,
  firstColor,
  ownLines,
} from './diagram.ts';

interface Grid {
  cells: { x: number; y: number }[];
  width: number;
  height: number;
}

/** `aspect` and `gap` are relative to the width of a cell, `usedHeight` to the height of the frame. */
interface GridForm {
  aspect: number;
  gap: number;
  usedHeight: number;
  isLastRowCentered: boolean;
}

/** Picks the number of columns with the largest cells. */
function layoutGrid({ nodes, w, h }: Diagram, form: GridForm): Grid {
  const { aspect, gap, usedHeight, isLastRowCentered } = form;
  let width = 0;
  let columns = 1;
  for (let count = 1; count <= nodes.length; count++) {
    const rows = Math.ceil(nodes.length / count);
    const across = w / (count + (count - 1) * gap);
    const fitting = Math.min(across, (usedHeight * h) / (rows * aspect + (rows - 1) * gap));
    if (fitting > width) [width, columns] = [fitting, count];
  }
  const height = width * aspect;
  const rows = Math.ceil(nodes.length / columns);
  const top = (h - rows * height - (rows - 1) * gap * width) / 2;
  const cells = nodes.map((_, index) => {
    const row = Math.floor(index / columns);
    const inRow = isLastRowCentered ? Math.min(columns, nodes.length - row * columns) : columns;
    const left = (w - inRow * width - (inRow - 1) * gap * width) / 2;
    return { x: left + (index % columns) * width * (1 + gap), y: top + row * (height + gap * width) };
  });
  return { cells, width, height };
}

export const flatGrid: DiagramLayout = (diagram) => {
  const { cells, width, height } = layoutGrid(diagram, {
    aspect: 0.6,
    gap: 0.115,
    usedHeight: 0.98,
    isLastRowCentered: true,
  });
  return diagram.nodes.map((node, index) => ({
    ...(cells[index] ?? { x: 0, y: 0 }),
    cx: width,
    cy: height,
    fill: diagram.fillOf(node, index),
    lines: ownLines(node, fitSmartArtTextSize(height / 2, width, node.texts)),
  }));
};

export const blocks: DiagramLayout = (diagram) => {
  const { cells, width, height } = layoutGrid(diagram, {
    aspect: 0.62,
    gap: 0.115,
    usedHeight: 0.98,
    isLastRowCentered: true,
  });
  return diagram.nodes.map((node, index) => {
    const size = fitSmartArtTextSize(height, width, [...node.texts, ...descendantTexts(node)]);
    return {
      ...(cells[index] ?? { x: 0, y: 0 }),
      cx: width,
      cy: height,
      fill: diagram.fillOf(node, index),
      align: 'l',
      lines: [...ownLines(node, size), ...descendantLines(node, 0.8 * size)],
    };
  });
};

/** A body with a band below it and a dot on the band's corner. */
export const cards: DiagramLayout = (diagram) => {
  const { cells, width, height } = layoutGrid(diagram, {
    aspect: 1.05,
    gap: 0.14,
    usedHeight: 0.96,
    isLastRowCentered: false,
  });
  const band = 0.28 * height;
  const dot = 1.1 * band;
  return diagram.nodes.flatMap((node, index) => {
    const { x, y } = cells[index] ?? { x: 0, y: 0 };
    const fill = diagram.fillOf(node, index);
    const bodyHeight = height - band;
    const bodySize = smartArtLineSize(bodyHeight, 2 * descendantTexts(node).length, 14);
    const box = { x, cx: width, align: 'l' as const };
    return [
      {
        ...box,
        y,
        cy: bodyHeight,
        stroke: plainColor(fill),
        textColor: DARK_TEXT,
        anchor: 't' as const,
        lines: descendantLines(node, bodySize),
      },
      {
        ...box,
        y: y + bodyHeight,
        cy: band,
        fill,
        lines: ownLines(node, smartArtLineSize(band, node.texts.length, 12)),
      },
      {
        x: x + width - 0.8 * dot,
        y: y + bodyHeight - 0.225 * dot,
        cx: dot,
        cy: dot,
        prst: 'ellipse',
        fill: lightenFill({ color: plainColor(fill) }, 0.35),
      },
    ];
  });
};

/** Circles in a row with signs between them; the last sign is "=". */
export const equation: DiagramLayout = (diagram) => {
  const { nodes, w, h } = diagram;
  const count = nodes.length;
  const size = Math.min(0.92 * h, w / (count + 0.42 * (count - 1)));
  const gap = 0.42 * size;
  const left = (w - count * size - (count - 1) * gap) / 2;
  const sign = 0.3 * size;
  return nodes.flatMap((node, index) => {
    const x = left + index * (size + gap);
    const circle = {
      x,
      y: (h - size) / 2,
      cx: size,
      cy: size,
      prst: 'ellipse',
      fill: diagram.fillOf(node, index),
      lines: ownLines(node, fitSmartArtTextSize(0.72 * size, 0.78 * size, node.texts)),
    };
    if (index === count - 1) return [circle];
    const operator = {
      x: x + size + (gap - sign) / 2,
      y: (h - sign) / 2,
      cx: sign,
      cy: sign,
      prst: index === count - 2 ? 'mathEqual' : 'mathPlus',
      fill: lightenFill({ color: firstColor(diagram) }, 0.25),
    };
    return [circle, operator];
  });
};
