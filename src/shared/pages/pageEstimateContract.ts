/**
 * The stored form of an estimate block. The whole estimate is one JSON string, because the properties of a block can't
 * contain objects. Amounts are not stored, so that they can't contradict the lines. Quantities and prices are stored as
 * typed, so that unfinished input isn't lost.
 */

import { dateKeyOf, isDateKey } from '../records/dateKeys.ts';
import { isRecord, type LooseRecord, parsedJson, recordOf } from '../records/looseValues.ts';
import {
  cleanEstimatePriceText,
  cleanEstimateQuantityText,
  cleanNotes,
  cleanOneLine,
  fieldText,
} from './estimateFields.ts';

export const PAGE_ESTIMATE_TYPE = 'estimate';
export const PAGE_ESTIMATE_DATA_VERSION = 1;
export const PAGE_ESTIMATE_DESIGNS = Object.freeze(['green', 'mono', 'form'] as const);
export type PageEstimateDesign = (typeof PAGE_ESTIMATE_DESIGNS)[number];
export const DEFAULT_PAGE_ESTIMATE_DESIGN: PageEstimateDesign = 'green';
/** The paper form adds empty rows up to this number. */
export const ESTIMATE_FORM_MIN_ROWS = 12;

export const ESTIMATE_SUPPLIER_FIELDS = Object.freeze([
  'name',
  'ceo',
  'regNo',
  'address',
  'phone',
  'email',
  'bizType',
  'bizItem',
] as const);
export const ESTIMATE_RECIPIENT_FIELDS = Object.freeze(['name', 'ceo', 'regNo', 'address'] as const);
export const ESTIMATE_ITEM_FIELDS = Object.freeze(['d', 'q', 'u', 'p'] as const);
/** "a" is the column with the calculated amounts. */
export const ESTIMATE_CELL_STYLE_FIELDS = Object.freeze(['d', 'q', 'u', 'p', 'a'] as const);

/**
 * Only these values are allowed: other colors might be invisible in black-and-white prints, and other sizes would break
 * the layout.
 */
export const ESTIMATE_CELL_SIZES = Object.freeze(['sm', 'lg'] as const);
export const ESTIMATE_CELL_WEIGHTS = Object.freeze(['bold'] as const);
export const ESTIMATE_CELL_COLORS = Object.freeze(['red', 'blue', 'green', 'muted'] as const);

export const ESTIMATE_NUMBER_MAX = 80;
export const ESTIMATE_NOTES_MAX = 1000;
export const ESTIMATE_ITEM_MAX = 100;
export const ESTIMATE_DESCRIPTION_MAX = 200;
export const ESTIMATE_UNIT_MAX = 40;
export const ESTIMATE_SEAL_MAX_CHARS = 80_000;
export const ESTIMATE_PARTY_FIELD_MAX: Readonly<Record<SupplierField, number>> = Object.freeze({
  name: 120,
  ceo: 120,
  regNo: 10,
  address: 200,
  phone: 80,
  email: 320,
  bizType: 120,
  bizItem: 120,
});

type SupplierField = (typeof ESTIMATE_SUPPLIER_FIELDS)[number];
type CellStyleField = (typeof ESTIMATE_CELL_STYLE_FIELDS)[number];

export type EstimateSupplier = Record<SupplierField, string>;
export type EstimateRecipient = Record<(typeof ESTIMATE_RECIPIENT_FIELDS)[number], string>;
/** The company data that an account stores for new estimates. */
export type EstimateBusinessProfile = EstimateSupplier & { seal: string };

export interface EstimateCellStyle {
  size?: (typeof ESTIMATE_CELL_SIZES)[number];
  weight?: (typeof ESTIMATE_CELL_WEIGHTS)[number];
  color?: (typeof ESTIMATE_CELL_COLORS)[number];
}

export interface EstimateItem {
  /** Description, quantity, unit and unit price. */
  d: string;
  q: string;
  u: string;
  p: string;
  s?: Partial<Record<CellStyleField, EstimateCellStyle>>;
}

export interface EstimateDocument {
  v: typeof PAGE_ESTIMATE_DATA_VERSION;
  number: string;
  issuedOn: string;
  validUntil: string;
  supplier: EstimateSupplier;
  seal: string;
  recipient: EstimateRecipient;
  items: EstimateItem[];
  notes: string;
  vat: boolean;
}

const SEAL = /^data:image\/(?:png|webp|jpeg);base64,[A-Za-z0-9+/]+={0,2}$/;

export function normalizePageEstimateDesign(value: unknown): PageEstimateDesign {
  return PAGE_ESTIMATE_DESIGNS.find((known) => known === value) ?? DEFAULT_PAGE_ESTIMATE_DESIGN;
}

/** Keeps an estimate empty if nobody has filled it in yet. The editor then adds the date and the user's company. */
export function sanitizeEstimateDataText(raw: unknown): string {
  return isUninitializedEstimateData(raw) ? '' : serializeEstimateData(raw);
}

export function isUninitializedEstimateData(raw: unknown): boolean {
  return typeof raw !== 'string' || !raw.trim();
}

export function serializeEstimateData(data: unknown): string {
  return JSON.stringify(normalizeEstimateData(data));
}

export function normalizeEstimateData(raw: unknown): EstimateDocument {
  const source = recordOf(typeof raw === 'string' ? parsedJson(raw) : raw);
  const items = Array.isArray(source.items) ? source.items.slice(0, ESTIMATE_ITEM_MAX) : [];
  return {
    v: PAGE_ESTIMATE_DATA_VERSION,
    number: cleanOneLine(source.number, ESTIMATE_NUMBER_MAX),
    issuedOn: cleanIsoDate(source.issuedOn),
    validUntil: cleanIsoDate(source.validUntil),
    supplier: normalizeEstimateSupplier(source.supplier),
    seal: cleanEstimateSealImage(source.seal),
    recipient: normalizeEstimateRecipient(source.recipient),
    items: items.filter(isRecord).map(normalizeItem),
    notes: cleanNotes(source.notes, ESTIMATE_NOTES_MAX),
    // Estimates that were created before this field existed include VAT.
    vat: source.vat !== false,
  };
}

export function createEstimateData({
  supplier = null,
  today = todayIsoDate(),
}: {
  supplier?: EstimateBusinessProfile | null;
  today?: string;
} = {}): EstimateDocument {
  const items = [createEmptyEstimateItem()];
  return normalizeEstimateData({ issuedOn: today, supplier, seal: supplier?.seal, items });
}

export function createEmptyEstimateItem(): EstimateItem {
  return { d: '', q: '', u: '', p: '' };
}

export function normalizeEstimateSupplier(value: unknown): EstimateSupplier {
  return partyOf(ESTIMATE_SUPPLIER_FIELDS, value);
}

export function normalizeEstimateRecipient(value: unknown): EstimateRecipient {
  return partyOf(ESTIMATE_RECIPIENT_FIELDS, value);
}

export function normalizeEstimateBusinessProfile(value: unknown): EstimateBusinessProfile {
  return { ...normalizeEstimateSupplier(value), seal: cleanEstimateSealImage(recordOf(value).seal) };
}

/** The seal is stored in the estimate, so that it looks the same for everybody who prints it. */
export function cleanEstimateSealImage(value: unknown): string {
  return typeof value === 'string' && value.length <= ESTIMATE_SEAL_MAX_CHARS && SEAL.test(value) ? value : '';
}

export function todayIsoDate(now = new Date()): string {
  return dateKeyOf(now);
}

export function cleanIsoDate(value: unknown): string {
  return isDateKey(value) ? value : '';
}

function normalizeItem({ d, q, u, p, s }: LooseRecord): EstimateItem {
  const styles = normalizeStyles(recordOf(s));
  return {
    d: cleanOneLine(d, ESTIMATE_DESCRIPTION_MAX),
    q: cleanEstimateQuantityText(q),
    u: cleanOneLine(u, ESTIMATE_UNIT_MAX),
    p: cleanEstimatePriceText(p),
    ...(Object.keys(styles).length > 0 && { s: styles }),
  };
}

function normalizeStyles(source: LooseRecord): NonNullable<EstimateItem['s']> {
  const styles: NonNullable<EstimateItem['s']> = {};
  for (const column of ESTIMATE_CELL_STYLE_FIELDS) {
    const given = recordOf(source[column]);
    const size = ESTIMATE_CELL_SIZES.find((known) => known === given.size);
    const weight = ESTIMATE_CELL_WEIGHTS.find((known) => known === given.weight);
    const color = ESTIMATE_CELL_COLORS.find((known) => known === given.color);
    if (size || weight || color)
      styles[column] = { ...(size && { size }), ...(weight && { weight }), ...(color && { color }) };
  }
  return styles;
}

function partyOf<Field extends SupplierField>(fields: readonly Field[], value: unknown): Record<Field, string> {
  const party = recordOf(value);
  const entries = fields.map((field) => [field, cleanPartyField(field, party[field])]);
  return Object.fromEntries(entries) as Record<Field, string>;
}

function cleanPartyField(field: SupplierField, value: unknown): string {
  const max = ESTIMATE_PARTY_FIELD_MAX[field];
  return field === 'regNo' ? fieldText(value).replace(/\D/g, '').slice(0, max) : cleanOneLine(value, max);
}
