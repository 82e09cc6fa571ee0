const MILLIMETERS = { mm: 1, cm: 10, m: 1000 } as const;

type LengthUnit = keyof typeof MILLIMETERS;

/** Includes "cm" and "mm" typed while the keyboard is set to Korean. */
const UNIT_NAMES: Readonly<Record<LengthUnit, readonly string[]>> = {
  mm: ['mm', '밀리', '밀리미터', 'ㅡㅡ'],
  cm: ['cm', '센티', '센치', '센티미터', '츠'],
  m: ['m', '미터', 'ㅡ'],
};

const units = new Map(
  Object.entries(UNIT_NAMES).flatMap(([unit, names]) =>
    names.map((name) => [name.normalize('NFKC'), MILLIMETERS[unit as LengthUnit]] as const),
  ),
);

const TYPED_LENGTH = /^(\d{1,3}(?:[, ]\d{3})+(?:\.\d*)?|\d+\.?\d*|\.\d+)\s*(\D*)$/;
const POINT_BEFORE_THOUSANDS = /^[1-9]\d{0,2}\.\d{3}$/;

/**
 * Converts a length that the user has typed, such as "60 cm" or "1,200", to millimeters. `unit` is the unit of the
 * field, for numbers without one. Returns NaN if the text isn't a length.
 */
export function parseLength(text: string, unit: LengthUnit): number {
  // Converts characters such as "㎝" and full-width digits.
  const typed = text.normalize('NFKC').trim().toLowerCase();
  const [, number = '', name = ''] = TYPED_LENGTH.exec(typed) ?? [];
  const millimeters = name ? units.get(name) : MILLIMETERS[unit];
  if (!number || !millimeters) return Number.NaN;
  // Nobody measures thousandths of a millimeter: "1.200" is either 1,200 mm or 1.2 m.
  if (millimeters === 1 && POINT_BEFORE_THOUSANDS.test(number)) return Number(number.replace('.', ''));
  // Rounding removes errors such as 1.1 × 1000 = 1100.0000000000002.
  return Math.round(Number(number.replace(/[, ]/g, '')) * millimeters * 1e6) / 1e6;
}
