/** Computes the paths of a preset shape from its name, adjust values and size. */
import { evaluateGuides, guideArgument } from './guides.ts';
import { PATH_POINTS, type PathCommand, type RawPathCommand, resolvePathCommands } from './pathCommands.ts';
import { PRESET_SHAPES } from './presetShapeData.ts';

export interface PresetPath {
  /** In the unit of the given size. */
  commands: PathCommand[];
  /** How this part changes the fill color of the shape. */
  fill: 'norm' | 'none' | 'lighten' | 'lightenLess' | 'darken' | 'darkenLess';
  hasStroke: boolean;
}

export interface PresetGeometry {
  paths: PresetPath[];
  /** The area for text. */
  textRect: { l: number; t: number; r: number; b: number };
}

interface Size {
  w: number;
  h: number;
}

const FILLS = ['none', 'lighten', 'lightenLess', 'darken', 'darkenLess'] as const;

/** Returns undefined for an unknown name. */
export function presetGeometry(
  name: string,
  size: Size,
  adjust: Readonly<Record<string, number>> = {},
): PresetGeometry | undefined {
  if (!Object.hasOwn(PRESET_SHAPES, name)) return undefined;
  const [guideText = '', rectangle = '', ...paths] = (PRESET_SHAPES[name] ?? '').split('|');
  const guides = guideText.split(';').flatMap((entry) => {
    const [guide = '', fmla = ''] = entry.split('=');
    // Guides with a plain value are the adjust values, which the file can override.
    const own = fmla.startsWith('val ') && Object.hasOwn(adjust, guide) ? `val ${adjust[guide]}` : fmla;
    return guide ? [{ name: guide, fmla: own }] : [];
  });
  const values = evaluateGuides(guides, size.w, size.h);
  const resolve = (argument: string) => guideArgument(argument, values);
  const [l, t, r, b] = rectangle ? rectangle.split(' ').map(resolve) : [];
  return {
    paths: paths.map((path) => readPath(path, size, resolve)),
    textRect: { l: l ?? 0, t: t ?? 0, r: r ?? size.w, b: b ?? size.h },
  };
}

/** A path has settings such as "fill=none", followed by its commands. */
function readPath(path: string, size: Size, resolve: (argument: string) => number): PresetPath {
  const tokens = path.split(' ');
  const settings = new Map(tokens.filter((token) => token.includes('=')).map((token) => splitSetting(token)));
  const commands = resolvePathCommands(readCommands(tokens.slice(settings.size)), resolve);
  const scale = {
    x: size.w / (Number(settings.get('w')) || size.w),
    y: size.h / (Number(settings.get('h')) || size.h),
  };
  return {
    commands: commands.map(({ op, points }) => ({
      op,
      points: points.map(({ x, y }) => ({ x: x * (scale.x || 1), y: y * (scale.y || 1) })),
    })),
    fill: FILLS.find((fill) => fill === settings.get('fill')) ?? 'norm',
    hasStroke: settings.get('stroke') !== '0',
  };
}

function splitSetting(token: string): [string, string] {
  const [name = '', value = ''] = token.split('=');
  return [name, value];
}

function readCommands(tokens: readonly string[]): RawPathCommand[] {
  const commands: RawPathCommand[] = [];
  for (let at = 0; at < tokens.length; ) {
    const op = tokens[at++];
    if (op === 'A') {
      const [wR = '0', hR = '0', stAng = '0', swAng = '0'] = tokens.slice(at, at + 4);
      commands.push({ op: 'arc', wR, hR, stAng, swAng });
      at += 4;
    } else if (op === 'M' || op === 'L' || op === 'Q' || op === 'C') {
      const end = at + 2 * PATH_POINTS[op];
      const points: { x: string; y: string }[] = [];
      for (; at < end; at += 2) points.push({ x: tokens[at] ?? '0', y: tokens[at + 1] ?? '0' });
      commands.push({ op, points });
    } else commands.push({ op: 'Z' });
  }
  return commands;
}
