/**
 * Reads the fields of a draft. Errors are collected and replaced by fallbacks, so that all of them are reported at
 * once.
 */
import type { LooseRecord } from '../../records/looseValues.ts';
import { SLIDE_DRAFT_FONTS, SLIDE_DRAFT_LIMITS, type SlideDraftFont } from './slideDraftFormat.ts';

/** The location of a problem. Pages and elements are numbered from 1. */
export interface DraftLocation {
  /**
   * Starts with "$" for the document, such as "$.pages[0].elements[2].x". List positions in it
   * count from 0, unlike the two numbers below.
   */
  path: string;
  page: number | null;
  element: number | null;
  /** The `type` of the element, which may be invalid. */
  kind: unknown;
}

/**
 * The message already includes the location in words. The separate fields are for callers that
 * want to find the place themselves.
 */
export interface SlideDraftProblem extends DraftLocation {
  message: string;
}

/**
 * Shared and changed by all readers of one draft, so each validation needs a new one.
 */
export interface DraftReport {
  problems: SlideDraftProblem[];
  /** True if there were too many problems to report them all. */
  truncated: boolean;
}

/**
 * Both ends are included.
 */
type Bounds = readonly [min: number, max: number];

/**
 * Each reading method returns a usable value even if it reports a problem, so callers can go on
 * without checking. Null in the input counts as missing.
 */
export interface DraftFields {
  readonly record: LooseRecord;
  problem(key: string, text: string, more?: Partial<DraftLocation>): void;
  inner(key: string, value: LooseRecord, more?: Partial<DraftLocation>): DraftFields;
  has(key: string): boolean;
  refuseOtherKeys(allowed: readonly string[]): void;
  /** Returns the fallback if the value is missing or invalid. */
  number(key: string, bounds: Bounds, fallback: number): number;
  /**
   * Unlike `number`, this reports a missing value, and then returns the fallback as well.
   */
  requiredNumber(key: string, bounds: Bounds, fallback: number): number;
  choice<Choice extends string>(key: string, allowed: readonly Choice[], fallback: Choice): Choice;
  flag(key: string, fallback: boolean): boolean;
  color<Fallback extends string | null>(key: string, fallback: Fallback): string | Fallback;
  font(key: string): SlideDraftFont;
  title(key: string, fallback: string): string;
}

/**
 * The keys are of type unknown because the type in a draft can be any JSON value. In a Map such a
 * value simply isn't found.
 */
const KIND_LABELS = new Map<unknown, string>([
  ['text', '글상자'],
  ['table', '표'],
  ['image', '그림'],
  ['shape', '도형'],
  ['line', '선'],
  ['arrow', '화살표'],
]);

const MAX_TITLE_CHARS = SLIDE_DRAFT_LIMITS.titleChars;
/**
 * Exactly six digits, so short forms such as "#fff" and colors with transparency are refused.
 */
const HEX_COLOR = /^#[0-9a-f]{6}$/i;

/**
 * Fonts can be given by name or by their whole CSS list, so "arial" and "Arial, sans-serif" both
 * result in Arial. The keys are in lower case, and lookups must convert their value in the same
 * way.
 */
const FONTS_BY_SPELLING = new Map<string, SlideDraftFont>([
  ['맑은 고딕', 'Malgun Gothic'],
  ...(Object.entries(SLIDE_DRAFT_FONTS) as [SlideDraftFont, string][]).flatMap(([name, stack]) =>
    [name, stack].map((spelling) => [spelling.toLowerCase(), name] as const),
  ),
]);

/**
 * Frozen because it is the starting point of each draft. Locations below it are made as copies.
 */
export const DOCUMENT_LOCATION: DraftLocation = Object.freeze({ path: '$', page: null, element: null, kind: null });

/** Formats a value for a message. */
export function quoted(value: unknown): string {
  // JSON.stringify returns undefined for undefined, for instance if an element has no type.
  return `"${typeof value === 'string' ? value : (JSON.stringify(value) ?? '')}"`;
}

/**
 * Keys can refer to list items, such as "rows[2][0]". `more` contains the number of the page or element that starts
 * there.
 */
export function createDraftFields(record: LooseRecord, report: DraftReport, place = DOCUMENT_LOCATION): DraftFields {
  // The page and element are inherited from the surrounding place unless `more` replaces them. The
  // path comes last, so that it is always extended: "x" within "$.pages[1]" becomes
  // "$.pages[1].x".
  const inside = (key: string, more: Partial<DraftLocation> = {}): DraftLocation => ({
    ...place,
    ...more,
    path: `${place.path}.${key}`,
  });
  const problem = (key: string, text: string, more?: Partial<DraftLocation>) => {
    reportProblem(report, inside(key, more), text);
  };

  // A separate function because `requiredNumber` uses it too.
  const number = (key: string, [min, max]: Bounds, fallback: number): number => {
    const value = record[key];
    if (isAbsent(value)) return fallback;
    // Strings aren't converted, so "12" is refused.
    if (typeof value !== 'number') problem(key, `${key}는 숫자여야 합니다`);
    else if (value < min || value > max) problem(key, `${key}는 ${min}~${max} 사이여야 합니다(지금 ${value})`);
    else return value;
    return fallback;
  };

  return {
    record,
    problem,
    number,

    // The new reader writes to the same report, so problems at all levels end up in one list in
    // the order of reading.
    inner: (key, value, more) => createDraftFields(value, report, inside(key, more)),

    has: (key) => !isAbsent(record[key]),

    refuseOtherKeys(allowed) {
      // Unknown keys are reported even if their value is null.
      for (const key of Object.keys(record)) {
        if (!allowed.includes(key)) problem(key, `모르는 항목 ${quoted(key)}`);
      }
    },

    requiredNumber(key, bounds, fallback) {
      // No return is needed here: `number` gives the fallback for a missing value without
      // reporting it again.
      if (isAbsent(record[key])) problem(key, `${key} 값이 없습니다`);
      return number(key, bounds, fallback);
    },

    choice(key, allowed, fallback) {
      const value = record[key];
      if (isAbsent(value)) return fallback;
      const choice = allowed.find((known) => known === value);
      if (choice === undefined) problem(key, `${key}는 ${allowed.join(', ')} 중 하나여야 합니다`);
      return choice ?? fallback;
    },

    // Values such as 0 or "true" aren't converted but refused.
    flag(key, fallback) {
      const value = record[key];
      if (typeof value === 'boolean') return value;
      if (!isAbsent(value)) problem(key, `${key}는 true 또는 false여야 합니다`);
      return fallback;
    },

    color(key, fallback) {
      const value = record[key];
      // Colors from the draft are stored in upper case, so "#2f2a24" and "#2F2A24" give the same
      // result.
      if (typeof value === 'string' && HEX_COLOR.test(value)) return value.toUpperCase();
      if (!isAbsent(value)) problem(key, `${key}는 #RRGGBB 색이어야 합니다`);
      return fallback;
    },

    font(key) {
      const value = record[key];
      const font = typeof value === 'string' ? FONTS_BY_SPELLING.get(value.trim().toLowerCase()) : undefined;
      if (!font && !isAbsent(value)) {
        problem(key, `쓸 수 없는 글꼴 ${quoted(value)} — ${Object.keys(SLIDE_DRAFT_FONTS).join(', ')} 중 하나`);
      }
      return font ?? 'Pretendard';
    },

    title(key, fallback) {
      const value = record[key];
      if (isAbsent(value)) return fallback;
      const title = typeof value === 'string' ? value.trim() : '';
      if (typeof value !== 'string') problem(key, '제목은 글자여야 합니다');
      if (title.length > MAX_TITLE_CHARS) problem(key, `제목은 ${MAX_TITLE_CHARS}자까지입니다`);
      // A title that consists only of spaces gets the fallback without a problem.
      return title || fallback;
    },
  };
}

/**
 * For page 2, element 3 and the type "image" this gives "2쪽 3번째(그림)". Types without a label get
 * the general word for an element.
 */
function locationOf({ page, element, kind }: DraftLocation): string {
  if (page === null) return '문서';
  return element === null ? `${page}쪽` : `${page}쪽 ${element}번째(${KIND_LABELS.get(kind) ?? '항목'})`;
}

function reportProblem(report: DraftReport, place: DraftLocation, text: string): void {
  // The list holds 50 problems; the 51st just sets the flag. Reading continues, but nothing more
  // is added.
  if (report.problems.length === SLIDE_DRAFT_LIMITS.errors) {
    report.truncated = true;
    return;
  }
  report.problems.push({ ...place, message: `${locationOf(place)}: ${text}` });
}

function isAbsent(value: unknown): value is null | undefined {
  return value === null || value === undefined;
}
