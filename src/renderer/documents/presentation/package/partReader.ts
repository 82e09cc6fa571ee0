/**
 * Reads the parts of a package and caches them, so that layouts, masters and themes are parsed only once.
 */
import { parseXml, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { type PptxPackage, readText } from './pptxPackage.ts';
import { type Relationships, readRelationships, relationshipsPathOf } from './relationships.ts';

export interface PartReader {
  /** Returns the root element, or null if the part doesn't exist. Throws if the XML is invalid. */
  xml(path: string): XmlElement | null;
  /** The same, but returns null if the XML is invalid. */
  soundXml(path: string | undefined): XmlElement | null;
  text(path: string): string | null;
  rels(path: string): Relationships;
  /** Parses a part of a text that was already read. */
  parse(source: string, from?: number, to?: number): XmlElement;
}

/**
 * The maximum number of elements for the whole presentation. Without it, a small file could make thousands of slides
 * use the same huge layout or chart, which costs time and memory for each slide.
 */
const MAX_WORK = 4_000_000;
/** Long texts take time as well, so this many characters count as one element. */
const CHARACTERS_PER_ELEMENT = 250;

export function createPartReader(archive: PptxPackage): PartReader {
  const allowance = { elements: MAX_WORK };
  const parsed = new Map<string, { root: XmlElement; work: number }>();
  const relationships = new Map<string, Relationships>();

  function spend(work: number): void {
    allowance.elements -= work;
    if (allowance.elements < 0) throw new Error('pptx: the presentation is too large');
  }

  function text(path: string): string | null {
    const found = readText(archive, path);
    spend(Math.ceil((found?.length ?? 0) / CHARACTERS_PER_ELEMENT));
    return found;
  }

  function xml(path: string): XmlElement | null {
    const known = parsed.get(path);
    if (known) {
      spend(known.work);
      return known.root;
    }
    const before = allowance.elements;
    const source = text(path);
    if (source === null) return null;
    const root = parseXml(source, { allowance });
    parsed.set(path, { root, work: before - allowance.elements });
    return root;
  }

  return {
    xml,
    soundXml(path) {
      try {
        return path ? xml(path) : null;
      } catch {
        // The slide is read without the damaged part.
        return null;
      }
    },
    text,
    rels(path) {
      const known = relationships.get(path);
      if (known) return known;
      const root = xml(relationshipsPathOf(path));
      const found: Relationships = root ? readRelationships(root) : new Map();
      relationships.set(path, found);
      return found;
    },
    parse: (source, from, to) => parseXml(source, { from, to, allowance }),
  };
}
