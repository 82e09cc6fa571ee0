/** Finds out to which list a paragraph of a Word file belongs, and counts it. */
import type { XmlElement } from '../../../../../shared/office/xmlElements.ts';
import type { ListPlace } from '../documentPieces.ts';
import { createListCounter } from '../listNumbers.ts';
import { attributeNamed, childNamed } from '../xmlNames.ts';
import { readDocxLists, readDocxNumbering } from './docxNumbering.ts';
import { firstWith } from './docxStyles.ts';

/** Call it once for each paragraph, in the order of the document. */
export type NextListPlace = (own: XmlElement | undefined, styles: readonly XmlElement[]) => ListPlace | undefined;

export function createDocxListPlaces(numbering: XmlElement | undefined): NextListPlace {
  const lists = readDocxLists(numbering, readDocxNumbering(numbering));
  const counter = createListCounter();
  const started = new Set<string>();
  return (own, styles) => {
    // The paragraph can get its list from the style, and define only the level itself.
    const sources = [own, ...styles.map((style) => childNamed(style, 'pPr'))].map((source) =>
      childNamed(source, 'numPr'),
    );
    const id = attributeNamed(firstWith(sources, 'numId'), 'val') ?? '';
    const list = lists.get(id);
    if (!list) return undefined;
    const styleLevels = styles.map((style) => list.styleLevels.get(attributeNamed(style, 'styleId') ?? ''));
    const ownLevel = attributeNamed(childNamed(sources[0], 'ilvl'), 'val');
    const level = Number(ownLevel ?? styleLevels.find((place) => place !== undefined) ?? levelIn(sources)) || 0;
    const format = list.levels.get(level)?.format;
    if (format === undefined) return undefined;
    if (format === 'bullet') return { level, number: null };
    if (!started.has(id)) counter.restart(list, list.restarted);
    started.add(id);
    const number = counter.next(list, level);
    return number ? { level, number } : undefined;
  };
}

function levelIn(sources: readonly (XmlElement | undefined)[]): string {
  return attributeNamed(firstWith(sources, 'ilvl'), 'val') ?? '0';
}
