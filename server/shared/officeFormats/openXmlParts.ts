/** The parts that all Word and Excel files need: content types, relationships and document properties. */
import { element, escapeXml, xmlPart } from './xml.ts';
import type { ZipPart } from './zipWrite.ts';

export interface Relationship {
  type: string;
  target: string;
}

const PACKAGE = 'http://schemas.openxmlformats.org/package/2006';
export const RELATIONSHIPS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const CORE_PROPERTIES_TYPE = 'application/vnd.openxmlformats-package.core-properties+xml';

/** `types` lists the content type of each part whose file extension doesn't already define it. */
export function contentTypesPart(types: readonly (readonly [part: string, type: string])[]): ZipPart {
  const overrides = [...types, ['docProps/core.xml', CORE_PROPERTIES_TYPE] as const].map(([part, type]) =>
    element('Override', { PartName: `/${part}`, ContentType: type }),
  );
  return xmlPart(
    '[Content_Types].xml',
    element(
      'Types',
      { xmlns: `${PACKAGE}/content-types` },
      element('Default', {
        Extension: 'rels',
        ContentType: 'application/vnd.openxmlformats-package.relationships+xml',
      }),
      element('Default', { Extension: 'xml', ContentType: 'application/xml' }),
      ...overrides,
    ),
  );
}

export function rootRelationshipsPart(document: string): ZipPart {
  return relationshipsPart('_rels/.rels', [
    { type: `${RELATIONSHIPS}/officeDocument`, target: document },
    { type: `${PACKAGE}/relationships/metadata/core-properties`, target: 'docProps/core.xml' },
  ]);
}

/** The ids are "rId1", "rId2" and so on, in this order. */
export function relationshipsPart(name: string, relationships: readonly Relationship[]): ZipPart {
  const items = relationships.map(({ type, target }, index) =>
    element('Relationship', { Id: `rId${index + 1}`, Type: type, Target: target }),
  );
  return xmlPart(name, element('Relationships', { xmlns: `${PACKAGE}/relationships` }, ...items));
}

/** Contains no dates, so that equal documents give equal files. */
export function corePropertiesPart(title: string): ZipPart {
  return xmlPart(
    'docProps/core.xml',
    element(
      'cp:coreProperties',
      { 'xmlns:cp': `${PACKAGE}/metadata/core-properties`, 'xmlns:dc': 'http://purl.org/dc/elements/1.1/' },
      element('dc:title', {}, escapeXml(title)),
      element('dc:creator', {}, 'Tarvexbrd'),
    ),
  );
}
