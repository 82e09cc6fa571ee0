/** Evaluates the guide formulas of DrawingML shapes. Angles are in 60,000ths of a degree. */

export interface Guide {
  name: string;
  /** An operator and up to three numbers or names. */
  fmla: string;
}

export type GuideValues = ReadonlyMap<string, number>;

const FULL_TURN = 21_600_000;
const RADIANS = Math.PI / 180 / 60_000;

const OPERATORS: ReadonlyMap<string, (x: number, y: number, z: number) => number> = new Map([
  ['val', (x) => x],
  ['*/', (x, y, z) => (z === 0 ? 0 : (x * y) / z)],
  ['+-', (x, y, z) => x + y - z],
  ['+/', (x, y, z) => (z === 0 ? 0 : (x + y) / z)],
  ['?:', (x, y, z) => (x > 0 ? y : z)],
  ['abs', (x) => Math.abs(x)],
  ['min', (x, y) => Math.min(x, y)],
  ['max', (x, y) => Math.max(x, y)],
  ['pin', (x, y, z) => Math.min(Math.max(y, x), z)],
  ['mod', (x, y, z) => Math.hypot(x, y, z)],
  ['sqrt', (x) => Math.sqrt(Math.max(0, x))],
  ['at2', (x, y) => Math.atan2(y, x) / RADIANS],
  ['cat2', (x, y, z) => x * Math.cos(Math.atan2(z, y))],
  ['sat2', (x, y, z) => x * Math.sin(Math.atan2(z, y))],
  ['cos', (x, y) => x * Math.cos(y * RADIANS)],
  ['sin', (x, y) => x * Math.sin(y * RADIANS)],
  ['tan', (x, y) => x * Math.tan(y * RADIANS)],
]);

/** Guides can use and override the ones before them. */
export function evaluateGuides(guides: readonly Guide[], width: number, height: number): GuideValues {
  const values = builtInValues(width, height);
  for (const { name, fmla } of guides) {
    const [operator = '', ...args] = fmla.trim().split(/\s+/);
    const [x = 0, y = 0, z = 0] = args.map((argument) => guideArgument(argument, values));
    values.set(name, OPERATORS.get(operator)?.(x, y, z) ?? 0);
  }
  return values;
}

export function guideArgument(text: string, values: GuideValues): number {
  const number = text === '' ? Number.NaN : Number(text);
  return Number.isFinite(number) ? number : (values.get(text) ?? 0);
}

export function toRadians(angle: number): number {
  return angle * RADIANS;
}

function builtInValues(w: number, h: number): Map<string, number> {
  const ss = Math.min(w, h);
  const fractions = (prefix: string, length: number, divisors: readonly number[]) =>
    divisors.map((divisor) => [`${prefix}d${divisor}`, length / divisor] as const);
  return new Map([
    ...Object.entries({ w, h, ss, ls: Math.max(w, h), hc: w / 2, vc: h / 2, l: 0, t: 0, r: w, b: h }),
    ...fractions('w', w, [2, 3, 4, 5, 6, 8, 10, 12, 32]),
    ...fractions('h', h, [2, 3, 4, 5, 6, 8, 10, 12]),
    ...fractions('ss', ss, [2, 4, 6, 8, 16, 32]),
    ...fractions('c', FULL_TURN, [2, 4, 8]),
    ...[3, 5, 7].map((eighths) => [`${eighths}cd8`, (FULL_TURN * eighths) / 8] as const),
    ['3cd4', (FULL_TURN * 3) / 4],
  ]);
}
