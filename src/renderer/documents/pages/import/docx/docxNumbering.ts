import type { XmlElement } from '../../../../../shared/office/xmlElements.ts';
import type { NumberedList, NumberLevel } from '../listNumbers.ts';
import { attributeNamed, childNamed, childrenNamed, elementNamed, elementsNamed, numberNamed } from '../xmlNames.ts';
import { isOn } from './docxStyles.ts';

/** The number format of each level of each list. */
export type DocxNumbering = ReadonlyMap<string, ReadonlyMap<string, string>>;

export function readDocxNumbering(numbering: XmlElement | undefined): DocxNumbering {
  const abstract = abstractListsOf(numbering);
  const lists = new Map<string, ReadonlyMap<string, string>>();
  for (const element of elementsNamed(numbering, 'num')) {
    const list = abstract.get(abstractIdOf(element));
    const id = attributeNamed(element, 'numId');
    if (!list || id === undefined) continue;
    lists.set(
      id,
      new Map(childrenNamed(list, 'lvl').map((level) => [attributeNamed(level, 'ilvl') ?? '0', formatOf(level)])),
    );
  }
  return lists;
}

export interface DocxList extends NumberedList {
  /** The levels whose numbers start again with the first paragraph of this list. */
  restarted: readonly number[];
  /** The levels of paragraph styles, for example those of headings. */
  styleLevels: ReadonlyMap<string, number>;
}

/** Reads how the numbers of each list look, and where they start. */
export function readDocxLists(
  numbering: XmlElement | undefined,
  formats: DocxNumbering,
): ReadonlyMap<string, DocxList> {
  const abstract = abstractListsOf(numbering);
  const lists = new Map<string, DocxList>();
  for (const element of elementsNamed(numbering, 'num')) {
    const id = attributeNamed(element, 'numId') ?? '';
    const list = abstract.get(abstractIdOf(element));
    const own = formats.get(id);
    if (!list || !own) continue;
    const levels = new Map<number, NumberLevel>();
    const styleLevels = new Map<string, number>();
    for (const level of childrenNamed(list, 'lvl')) {
      const place = numberNamed(level, 'ilvl');
      levels.set(place, numberLevelOf(level, place, own.get(String(place))));
      const style = attributeNamed(childNamed(level, 'pStyle'), 'val');
      if (style !== undefined) styleLevels.set(style, place);
    }
    const overrides = childrenNamed(element, 'lvlOverride');
    const restarted: number[] = [];
    for (const override of overrides) {
      const place = numberNamed(override, 'ilvl');
      const definition = childNamed(override, 'lvl');
      const start = childNamed(override, 'startOverride');
      const level = definition ? numberLevelOf(definition, place) : levels.get(place);
      if (level) levels.set(place, start ? { ...level, start: numberNamed(start, 'val') } : level);
      if (start) restarted.push(place);
    }
    lists.set(id, { key: attributeNamed(list, 'abstractNumId') ?? '', levels, restarted, styleLevels });
  }
  return lists;
}

function numberLevelOf(level: XmlElement, place: number, format = formatOf(level)): NumberLevel {
  const restart = childNamed(level, 'lvlRestart');
  const digits = childNamed(level, 'isLgl');
  return {
    start: Number(attributeNamed(childNamed(level, 'start'), 'val') ?? 1) || 0,
    format,
    text: attributeNamed(childNamed(level, 'lvlText'), 'val') ?? `%${place + 1}.`,
    restartsBelow: restart ? numberNamed(restart, 'val') : place,
    usesDigits: digits !== undefined && isOn(attributeNamed(digits, 'val')),
  };
}

function abstractListsOf(numbering: XmlElement | undefined): ReadonlyMap<string | undefined, XmlElement> {
  const lists = elementsNamed(numbering, 'abstractNum');
  const linked = new Map(lists.map((list) => [attributeNamed(childNamed(list, 'styleLink'), 'val'), list]));
  return new Map(
    lists.map((list) => {
      // A list that uses a list style has no levels of its own.
      const style = attributeNamed(childNamed(list, 'numStyleLink'), 'val');
      const definition = style === undefined ? list : (linked.get(style) ?? list);
      return [attributeNamed(list, 'abstractNumId'), definition];
    }),
  );
}

function abstractIdOf(list: XmlElement): string | undefined {
  return attributeNamed(childNamed(list, 'abstractNumId'), 'val');
}

/** Newer formats are followed by a fallback for older programs. */
function formatOf(level: XmlElement): string {
  return attributeNamed(elementNamed(level, 'numFmt'), 'val') ?? 'bullet';
}
