/** What a plan can choose from: colors, states and trades, whose names are texts of the screens; and how it reads texts. */
import { textOrNumber, withoutHalfCharacters } from '../../records/texts.ts';

/** White text can be read on each; the first is the one of new entries. */
export const PLANNING_COLORS = Object.freeze([
  '#3a64cc',
  '#2c7148',
  '#a8500f',
  '#b8402f',
  '#7a4bb5',
  '#0f7480',
  '#a3386f',
  '#5f6672',
] as const);

export const PLANNING_STATUSES = Object.freeze(['planned', 'in-progress', 'done', 'on-hold'] as const);
export type PlanningStatus = (typeof PLANNING_STATUSES)[number];

/** Works of an interior in the order in which they follow each other on site. */
export const PLANNING_TRADES = Object.freeze([
  'design',
  'demolition',
  'masonry',
  'plumbing',
  'electrical',
  'hvac',
  'carpentry',
  'windows',
  'tiling',
  'painting',
  'wallcovering',
  'flooring',
  'lighting',
  'furniture',
  'cleaning',
  'inspection',
] as const);

export function createPlanningId(kind: 'task' | 'evt'): string {
  return `${kind}_${crypto.randomUUID().replaceAll('-', '')}`;
}

/** Ids are compared as texts; the chart component counts some of its own, and 0 is its root. */
export function planningIdOf(value: unknown): string {
  const id = planningText(value).trim();
  return id === '0' ? '' : id;
}

export function planningText(value: unknown): string {
  return withoutHalfCharacters(textOrNumber(value));
}

export function normalizePlanningStatus(value: unknown): PlanningStatus {
  return PLANNING_STATUSES.find((known) => known === value) ?? 'planned';
}

/** Any color in six digits, also those that older releases and other people's palettes chose. */
export function normalizePlanningColor(value: unknown): string {
  const parts = parseHexColor(value);
  return parts ? `#${parts.map((part) => part.toString(16).padStart(2, '0')).join('')}` : PLANNING_COLORS[0];
}

export function parseHexColor(value: unknown): [red: number, green: number, blue: number] | null {
  const text = typeof value === 'string' ? value.trim() : '';
  const digits = /^#[0-9a-f]{3}$/i.test(text) ? text.replace(/[0-9a-f]/gi, '$&$&') : text;
  if (!/^#[0-9a-f]{6}$/i.test(digits)) return null;
  const color = Number.parseInt(digits.slice(1), 16);
  return [color >> 16, (color >> 8) & 255, color & 255];
}
