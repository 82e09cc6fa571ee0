/** Finds what a placeholder of a slide inherits. Decks match their placeholders loosely, so the order matters. */
import type { XmlElement } from '../../../../shared/office/xmlElements.ts';
import type { Sides } from '../model/appearance.ts';
import type { ElementTransform } from '../model/elements.ts';
import type { TextAnchor } from '../model/text.ts';
import type { ListStyleChain } from './inheritance.ts';
import type { PlaceholderKey, PptxPlaceholderEntry, PptxPlaceholderTable, PresetGeometry } from './placeholders.ts';
import type { PptxTextStyle } from './textStyles.ts';

/** The tables of the slide's layout and master, and the master's styles. */
export interface PlaceholderLayers {
  layout: PptxPlaceholderTable;
  master: PptxPlaceholderTable;
  masterTextStyles: PptxMasterTextStyles;
}

export interface PptxMasterTextStyles {
  title?: PptxTextStyle;
  body?: PptxTextStyle;
  other?: PptxTextStyle;
}

type Test = (entry: PptxPlaceholderEntry) => boolean;

const TITLES = new Set(['title', 'ctrTitle']);
const BODIES = new Set(['body', 'subTitle', 'obj']);
/** Placeholders of these types don't match by idx alone. */
const NOT_BY_INDEX = new Set(['title', 'ctrTitle', 'dt', 'ftr', 'sldNum', 'hdr']);

/** Searches the layout before the master, like all functions below. */
export function findInheritedTransform(layers: PlaceholderLayers, key: PlaceholderKey): ElementTransform | undefined {
  return (
    findLoosely(layers.layout, key, 'transform')?.transform ?? findLoosely(layers.master, key, 'transform')?.transform
  );
}

export function findInheritedAnchor(layers: PlaceholderLayers, key: PlaceholderKey): TextAnchor | undefined {
  return findStrictly(layers.layout, key, 'anchor')?.anchor ?? findStrictly(layers.master, key, 'anchor')?.anchor;
}

export function findInheritedAnchorCtr(layers: PlaceholderLayers, key: PlaceholderKey): boolean | undefined {
  const found = findStrictly(layers.layout, key, 'anchorCtr') ?? findStrictly(layers.master, key, 'anchorCtr');
  return found?.anchorCtr;
}

export function findInheritedInsets(layers: PlaceholderLayers, key: PlaceholderKey): Partial<Sides> | undefined {
  return findStrictly(layers.layout, key, 'insets')?.insets ?? findStrictly(layers.master, key, 'insets')?.insets;
}

/** Returns the shape properties with the fill, and its layer: picture ids are only valid there. */
export function findInheritedPlaceholderFill(
  { layout, master }: PlaceholderLayers,
  key: PlaceholderKey,
): { spPr: XmlElement; layer: 'layout' | 'master' } | undefined {
  const own = findAny(layout, key)?.fillSpPr;
  if (own) return { spPr: own, layer: 'layout' };
  const inherited = findAny(master, key)?.fillSpPr;
  return inherited && { spPr: inherited, layer: 'master' };
}

/** A matching placeholder without a preset shape is a rectangle, so the master isn't searched. */
export function findInheritedPresetGeometry(
  { layout, master }: PlaceholderLayers,
  key: PlaceholderKey,
): PresetGeometry | undefined {
  return (findAny(layout, key) ?? findAny(master, key))?.presetGeom;
}

export function placeholderTextStyleChain(layers: PlaceholderLayers, key: PlaceholderKey): ListStyleChain {
  const { title, body, other } = layers.masterTextStyles;
  const [ofMaster, src] = TITLES.has(key.type)
    ? [title, 'master titleStyle']
    : BODIES.has(key.type)
      ? [body, 'master bodyStyle']
      : [other, 'master otherStyle'];
  return [
    ...labeled(findLoosely(layers.layout, key, 'textStyle')?.textStyle, 'layout placeholder'),
    ...labeled(findLoosely(layers.master, key, 'textStyle')?.textStyle, 'master placeholder'),
    ...labeled(ofMaster, src),
  ];
}

function labeled(style: PptxTextStyle | undefined, src: string): PptxTextStyle[] {
  return style ? [{ ...style, src }] : [];
}

function findLoosely(
  table: PptxPlaceholderTable,
  key: PlaceholderKey,
  property: 'transform' | 'textStyle',
): PptxPlaceholderEntry | undefined {
  const candidates = table.filter((entry) => entry[property] !== undefined);
  const sameIndex: Test = ({ type, idx }) => key.idx !== '' && idx === key.idx && !NOT_BY_INDEX.has(type);
  return firstMatch(candidates, [same(key), sameIndex, ...sameKind(key)]);
}

/** If the exact placeholder exists but lacks the property, don't look at other placeholders of the layer. */
function findStrictly(
  table: PptxPlaceholderTable,
  key: PlaceholderKey,
  property: 'anchor' | 'anchorCtr' | 'insets',
): PptxPlaceholderEntry | undefined {
  const candidates = table.filter((entry) => entry[property] !== undefined);
  const exact = candidates.find(same(key));
  if (exact || table.some(same(key))) return exact;
  return firstMatch(candidates, sameKind(key));
}

function findAny(table: PptxPlaceholderTable, key: PlaceholderKey): PptxPlaceholderEntry | undefined {
  const sameIndex: Test = ({ idx }) => key.idx !== '' && idx === key.idx;
  return firstMatch(table, [same(key), sameIndex, ...sameKind(key)]);
}

function same(key: PlaceholderKey): Test {
  return ({ type, idx }) => type === key.type && idx === key.idx;
}

function sameKind({ type: wanted }: PlaceholderKey): Test[] {
  return [
    ({ type }) => type === wanted,
    ({ type }) => TITLES.has(wanted) && TITLES.has(type),
    ({ type }) => BODIES.has(wanted) && BODIES.has(type),
  ];
}

function firstMatch(entries: PptxPlaceholderTable, tests: readonly Test[]): PptxPlaceholderEntry | undefined {
  for (const test of tests) {
    const found = entries.find(test);
    if (found) return found;
  }
  return undefined;
}
