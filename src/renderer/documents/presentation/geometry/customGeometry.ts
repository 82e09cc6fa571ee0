/** Reads custom shapes as SVG path data, relative to the shape's box. */
import { attributeOf, childOf, childrenOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import type { CustomGeometry } from '../model/elements.ts';
import { evaluateGuides, type Guide, guideArgument } from './guides.ts';
import { PATH_POINTS, type PathCommand, pathData, type RawPathCommand, resolvePathCommands } from './pathCommands.ts';

interface GeometryPath {
  commands: PathCommand[];
  /** The size of the path's coordinate system; 0 means that of the shape. */
  w: number;
  h: number;
  use: 'path' | 'fillPath' | 'strokePath' | null;
}

/** Takes an `a:custGeom` and the size of the shape. */
export function readCustomGeometry(
  element: XmlElement | undefined,
  size: { cx: number; cy: number },
): CustomGeometry | undefined {
  if (!element) return undefined;
  const guides = [...readGuides(childOf(element, 'a:avLst')), ...readGuides(childOf(element, 'a:gdLst'))];
  const values = evaluateGuides(guides, size.cx, size.cy);
  const paths = childrenOf(childOf(element, 'a:pathLst'), 'a:path').map((path) =>
    readPath(path, (argument) => guideArgument(argument, values)),
  );
  const frame = {
    w:
      size.cx ||
      largest(
        paths.filter(({ w }) => !w),
        'x',
      ) ||
      1,
    h:
      size.cy ||
      largest(
        paths.filter(({ h }) => !h),
        'y',
      ) ||
      1,
  };
  const geometry: CustomGeometry = {};
  for (const { commands, w, h, use } of paths) {
    if (!use || commands.length === 0) continue;
    const data = pathData(commands, { w: w || frame.w, h: h || frame.h });
    geometry[use] = geometry[use] ? `${geometry[use]} ${data}` : data;
  }
  if (Object.keys(geometry).length === 0) return undefined;
  const outlines = paths[0]?.commands.filter(({ op }) => op === 'M').length ?? 0;
  // Overlapping outlines of different paths cover each other.
  return paths.length === 1 && outlines > 1 ? { ...geometry, hasHoles: true } : geometry;
}

export function readGuides(list: XmlElement | undefined): Guide[] {
  return childrenOf(list, 'a:gd').flatMap((guide) => {
    const name = attributeOf(guide, 'name');
    const fmla = attributeOf(guide, 'fmla');
    return name && fmla ? [{ name, fmla }] : [];
  });
}

function readPath(path: XmlElement, resolve: (argument: string) => number): GeometryPath {
  const length = (name: string) => Number(attributeOf(path, name) ?? 0) || 0;
  return {
    commands: resolvePathCommands(path.children.flatMap(readCommand), resolve),
    w: length('w'),
    h: length('h'),
    use: pathUse(attributeOf(path, 'fill') === 'none', attributeOf(path, 'stroke')),
  };
}

function pathUse(isOpen: boolean, stroke: string | undefined): GeometryPath['use'] {
  const isBare = stroke === '0' || stroke === 'false' || stroke === 'none';
  if (isOpen) return isBare ? null : 'strokePath';
  return isBare ? 'fillPath' : 'path';
}

const LETTERS: ReadonlyMap<string, 'M' | 'L' | 'Q' | 'C'> = new Map([
  ['a:moveTo', 'M'],
  ['a:lnTo', 'L'],
  ['a:quadBezTo', 'Q'],
  ['a:cubicBezTo', 'C'],
]);

/** Skips commands with missing points. */
function readCommand(element: XmlElement): RawPathCommand[] {
  const written = (name: string) => attributeOf(element, name) ?? '0';
  if (element.name === 'a:close') return [{ op: 'Z' }];
  if (element.name === 'a:arcTo') {
    return [{ op: 'arc', wR: written('wR'), hR: written('hR'), stAng: written('stAng'), swAng: written('swAng') }];
  }
  const op = LETTERS.get(element.name);
  if (!op) return [];
  const points = childrenOf(element, 'a:pt')
    .slice(0, PATH_POINTS[op])
    .map((point) => ({ x: attributeOf(point, 'x') ?? '0', y: attributeOf(point, 'y') ?? '0' }));
  return points.length === PATH_POINTS[op] ? [{ op, points }] : [];
}

function largest(paths: readonly GeometryPath[], side: 'x' | 'y'): number {
  let found = 0;
  for (const { commands } of paths) {
    for (const { points } of commands) for (const point of points) found = Math.max(found, point[side]);
  }
  return found;
}
