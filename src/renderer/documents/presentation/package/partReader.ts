/**
 * Reads the parts of a package for one reading of its slides. Layouts, masters and themes are parsed once, however many
 * slides use them.
 */
import { parseXml, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { type PptxPackage, readText } from './pptxPackage.ts';
import { type Relationships, readRelationships, relationshipsPathOf } from './relationships.ts';

export interface PartReader {
  /** The part's outermost element, or null when there is no such part. Throws when it is not well formed. */
  xml(path: string): XmlElement | null;
  /** The same, but null for a part that is not well formed. */
  soundXml(path: string | undefined): XmlElement | null;
  text(path: string): string | null;
  rels(path: string): Relationships;
  /** Parses a stretch of a text that was read before. */
  parse(source: string, from?: number, to?: number): XmlElement;
}

/**
 * What one reading may cost altogether, counted in elements. A small file can make every slide use the same large
 * layout or chart, and each use costs time and memory.
 */
const MAX_WORK = 4_000_000;
/** Long texts cost time too: this many characters count as one element. */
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
        // Readers go on without a part that they cannot use.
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
