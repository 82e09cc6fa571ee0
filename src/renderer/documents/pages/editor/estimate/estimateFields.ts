/** The keys of the fields in an estimate, with functions to read and change their values. */
import {
  ESTIMATE_DESCRIPTION_MAX,
  ESTIMATE_ITEM_FIELDS,
  ESTIMATE_NOTES_MAX,
  ESTIMATE_NUMBER_MAX,
  ESTIMATE_PARTY_FIELD_MAX,
  ESTIMATE_RECIPIENT_FIELDS,
  ESTIMATE_SUPPLIER_FIELDS,
  ESTIMATE_UNIT_MAX,
  type EstimateDocument,
  type EstimateItem,
} from '../../../../../shared/pages/pageEstimateContract.ts';

const META_FIELDS = ['number', 'issuedOn', 'validUntil', 'notes'] as const;
const PARTIES = { supplier: ESTIMATE_SUPPLIER_FIELDS, recipient: ESTIMATE_RECIPIENT_FIELDS } as const;

type PartySection = keyof typeof PARTIES;
export type EstimateItemField = (typeof ESTIMATE_ITEM_FIELDS)[number];

/**
 * `section` decides which other members exist, so a check of it narrows the rest. Party fields are
 * plain strings here because the two parties have separate lists; `parseEstimateFieldKey` checks
 * them at run time.
 */
export type EstimateField =
  | { section: 'meta'; field: (typeof META_FIELDS)[number] }
  | { section: PartySection; field: string }
  | { section: 'items'; row: number; field: EstimateItemField };

/** Parses keys such as "number", "supplier.name" or "items.3.q". */
export function parseEstimateFieldKey(key: string): EstimateField | null {
  const [section = '', ...rest] = key.split('.');
  // A key without a dot can only be a meta field, so "supplier" alone gives null.
  if (rest.length === 0) return isOneOf(META_FIELDS, section) ? { section: 'meta', field: section } : null;
  const [first = '', second = ''] = rest;
  // `hasOwn` keeps inherited names out: with `in`, "toString.x" would pass as a party, and the
  // lookup below would get a function instead of a list.
  if (rest.length === 1 && Object.hasOwn(PARTIES, section)) {
    const party = section as PartySection;
    return isOneOf<string>(PARTIES[party], first) ? { section: party, field: first } : null;
  }
  // "items.3.q" becomes row 3, field "q"; "items.-1.q" and "items..q" give null. The row is not
  // compared with the number of items, so callers must cope with one past the end.
  const isItem = section === 'items' && rest.length === 2 && /^\d+$/.test(first);
  return isItem && isOneOf(ESTIMATE_ITEM_FIELDS, second)
    ? { section: 'items', row: Number(first), field: second }
    : null;
}

/** Returns the maximum length of a text field, or undefined for numbers and dates, which are cleaned while typing. */
export function maxLengthOfEstimateField(key: string): number | undefined {
  const place = parseEstimateFieldKey(key);
  // Fields left out of this map, here the two dates, give undefined and so have no limit.
  if (place?.section === 'meta')
    return { number: ESTIMATE_NUMBER_MAX, notes: ESTIMATE_NOTES_MAX }[place.field as string];
  if (place?.section === 'items') return { d: ESTIMATE_DESCRIPTION_MAX, u: ESTIMATE_UNIT_MAX }[place.field as string];
  const isText = place !== null && place.field !== 'regNo';
  return isText ? ESTIMATE_PARTY_FIELD_MAX[place.field as keyof typeof ESTIMATE_PARTY_FIELD_MAX] : undefined;
}

/**
 * Unknown keys, rows past the end and party fields without a value all read as an empty string.
 */
export function readEstimateField(data: EstimateDocument, key: string): string {
  const place = parseEstimateFieldKey(key);
  if (!place) return '';
  if (place.section === 'meta') return data[place.field];
  if (place.section === 'items') return data.items[place.row]?.[place.field] ?? '';
  return (data[place.section] as Record<string, string>)[place.field] ?? '';
}

/**
 * Never changes `data` itself: an unknown key returns the same object, any other key a copy in
 * which only the objects on the way to the field are new. The length of `value` is not checked
 * here.
 */
export function writeEstimateField(data: EstimateDocument, key: string, value: string): EstimateDocument {
  const place = parseEstimateFieldKey(key);
  if (!place) return data;
  if (place.section === 'meta') return { ...data, [place.field]: value };
  if (place.section === 'items') return changeEstimateItem(data, place.row, { [place.field]: value });
  return { ...data, [place.section]: { ...data[place.section], [place.field]: value } };
}

/**
 * Other items keep their identity. If no item has the index `row`, nothing is added, but the
 * result is still a new object.
 */
export function changeEstimateItem(
  data: EstimateDocument,
  row: number,
  change: Partial<EstimateItem>,
): EstimateDocument {
  return { ...data, items: data.items.map((item, place) => (place === row ? { ...item, ...change } : item)) };
}

/**
 * The list is widened to strings because `includes` on a `Name[]` would not accept an arbitrary
 * string.
 */
function isOneOf<Name extends string>(names: readonly Name[], value: string): value is Name {
  return (names as readonly string[]).includes(value);
}
