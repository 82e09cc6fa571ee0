/** Types and helpers for diagram layouts. Their proportions are fixed fractions of the frame. */
import type { XmlElement } from '../../../../../shared/office/xmlElements.ts';
import { flattenDescendantTexts, type SmartArtNode } from '../diagramNodes.ts';
import type { DiagramFill, DiagramLine, DiagramShape } from '../diagramShapes.ts';

export interface Diagram {
  /** The nodes of the first level. */
  nodes: readonly SmartArtNode[];
  /** The frame in EMU. */
  w: number;
  h: number;
  layoutId: string;
  /** The layout definition in the file. */
  definition?: XmlElement;
  fillOf: (node: SmartArtNode, index: number) => DiagramFill;
  /** Returns the colors of a style label, or the default colors. */
  colorsOf: (label?: string) => readonly string[];
}

export type DiagramLayout = (diagram: Diagram) => DiagramShape[];

export const DARK_TEXT = '#333333';

export function firstColor({ colorsOf }: Diagram): string {
  return colorsOf()[0] ?? '#4472C4';
}

export function ownLines({ texts }: SmartArtNode, sizePt: number, bold?: boolean): DiagramLine[] {
  return texts.map((text) => ({ text, lvl: 0, sizePt, bold }));
}

export function descendantLines(node: SmartArtNode, sizePt: number): DiagramLine[] {
  return flattenDescendantTexts(node).map((line) => ({ ...line, sizePt }));
}

export function descendantTexts(node: SmartArtNode): string[] {
  return flattenDescendantTexts(node).map(({ text }) => text);
}

/** The length of each of `count` equal pieces with gaps between them. */
export function pieceOf(length: number, count: number, gap: number): number {
  return (length - gap * (count - 1)) / count;
}
