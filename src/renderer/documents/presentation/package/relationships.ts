import { attributeOf, childrenOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';

export interface Relationship {
  id: string;
  type: string;
  /** As written; `resolvePartTarget` turns it into a part path. */
  target: string;
  /** "External" for targets outside of the package. */
  targetMode?: string;
}

export type Relationships = ReadonlyMap<string, Relationship>;

/** The empty path is the package itself. */
export function relationshipsPathOf(partPath: string): string {
  const slash = partPath.lastIndexOf('/') + 1;
  return `${partPath.slice(0, slash)}_rels/${partPath.slice(slash)}.rels`;
}

export function readRelationships(root: XmlElement): Relationships {
  const found = new Map<string, Relationship>();
  for (const element of childrenOf(root, 'Relationship')) {
    const id = attributeOf(element, 'Id') ?? '';
    const targetMode = attributeOf(element, 'TargetMode');
    const type = attributeOf(element, 'Type') ?? '';
    found.set(id, { id, type, target: attributeOf(element, 'Target') ?? '', ...(targetMode && { targetMode }) });
  }
  return found;
}

export function relationshipOfType(relationships: Relationships, ending: string): Relationship | undefined {
  return relationships.values().find(({ type }) => type.endsWith(ending));
}

/** Resolves a relationship target of the part `base`. Returns an empty string for targets outside of the package. */
export function resolvePartTarget(base: string, target: string): string {
  if (/^[a-z][a-z\d+.-]*:/i.test(target)) return '';
  const decoded = decodeTarget(target)?.replaceAll('\\', '/');
  if (decoded === undefined) return '';
  const segments = decoded.startsWith('/') ? [] : base.split('/').slice(0, -1).filter(Boolean);
  for (const segment of decoded.split('/')) {
    if (segment === '..') segments.pop();
    else if (segment !== '' && segment !== '.') segments.push(segment);
  }
  return segments.join('/');
}

function decodeTarget(target: string): string | undefined {
  try {
    return decodeURIComponent(target);
  } catch {
    // The percent-encoding is invalid.
    return undefined;
  }
}
