import { attributeOf, childOf, childrenOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { readColor } from '../drawing/colors.ts';
import type { DrawingContext } from '../drawing/fills.ts';
import type { SmartArtNode } from './diagramNodes.ts';
import type { DiagramFill } from './diagramShapes.ts';

/** The colors by style label, such as "node1". */
export type DiagramColors = ReadonlyMap<string, readonly string[]>;

/** Takes the root element of the color definition. */
export function readSmartArtFillColors(definition: XmlElement | undefined, context: DrawingContext): DiagramColors {
  const lists = childrenOf(definition, 'dgm:styleLbl').flatMap((label) => {
    const holder = childOf(label, 'dgm:fillClrLst');
    const colors = holder?.children.flatMap((child) => {
      // These diagrams are drawn without transparency.
      const color = readColor({ ...holder, children: [child] }, context.theme, context.phClr)?.slice(0, 7);
      return color ?? [];
    });
    return colors && colors.length > 0 ? [[attributeOf(label, 'name') ?? '', colors] as const] : [];
  });
  return new Map(lists);
}

export function defaultDiagramColors(colors: DiagramColors, { theme }: DrawingContext): readonly string[] {
  return colors.get('node1') ?? colors.get('node0') ?? [theme?.colors.get('accent1') ?? '#4472C4'];
}

/** Returns the node's own fill, or the color of its style, or the next default color. */
export function diagramNodeFill(
  node: SmartArtNode,
  index: number,
  { colors, defaults }: { colors: DiagramColors; defaults: readonly string[] },
): DiagramFill {
  if (node.ownFill) return { xml: node.ownFill };
  const styled = colors.get(node.styleLbl ?? '');
  const color = styled ? styled[node.styleIdx % styled.length] : defaults[index % defaults.length];
  return { color: color ?? '#4472C4' };
}
