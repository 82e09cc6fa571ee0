/** The colors, states and trades for tasks, and helpers to read their text fields. */
import { removeUnpairedSurrogates, textOrNumber } from '../../records/texts.ts';

/** White text is readable on all of them. The first one is the default. */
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

/** The trades of an interior project, in the order of their work on site. */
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

/** Converts ids to strings, because the chart component also uses numbers. 0 is the root and not a valid id. */
export function planningIdOf(value: unknown): string {
  const id = planningText(value).trim();
  return id === '0' ? '' : id;
}

export function planningText(value: unknown): string {
  return removeUnpairedSurrogates(textOrNumber(value));
}

export function normalizePlanningStatus(value: unknown): PlanningStatus {
  return PLANNING_STATUSES.find((known) => known === value) ?? 'planned';
}

/** Returns the color with six digits. Also accepts colors that aren't in the palette. */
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
