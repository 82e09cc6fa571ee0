/** The parts of a Hangul document besides its text: the list of files and the format version. */
import { element, escapeXml, xmlPart } from '../xml.ts';
import type { ZipPart } from '../zipWrite.ts';
import { HWPX_NAMESPACES } from './namespaces.ts';

export interface PackagedPicture {
  id: string;
  href: string;
  mime: string;
}

const RDF = 'http://www.w3.org/1999/02/22-rdf-syntax-ns#';
const PACKAGE_RDF = 'http://www.hancom.co.kr/hwpml/2016/meta/pkg#';

export function versionPart(): ZipPart {
  return xmlPart(
    'version.xml',
    element('hv:HCFVersion', {
      'xmlns:hv': 'http://www.hancom.co.kr/hwpml/2011/version',
      // The format really spells it this way.
      tagetApplication: 'WORDPROCESSOR',
      major: 5,
      minor: 1,
      micro: 0,
      buildNumber: 1,
      os: 1,
      xmlVersion: '1.4',
      application: 'Hancom Office Hangul',
      appVersion: '11, 0, 0, 0 WIN32LEWindows_Unknown_Version',
    }),
  );
}

export function settingsPart(): ZipPart {
  const { 'xmlns:ha': ha, 'xmlns:config': config } = HWPX_NAMESPACES;
  const caret = element('ha:CaretPosition', { listIDRef: 0, paraIDRef: 0, pos: 0 });
  return xmlPart(
    'settings.xml',
    element('ha:HWPApplicationSetting', { 'xmlns:ha': ha, 'xmlns:config': config }, caret),
  );
}

/** Lists the files of the document and its title. */
export function contentPart(title: string, pictures: readonly PackagedPicture[]): ZipPart {
  const files = { header: 'Contents/header.xml', section0: 'Contents/section0.xml', settings: 'settings.xml' };
  const meta = (name: string, text: string) => element('opf:meta', { name, content: 'text' }, escapeXml(text));
  return xmlPart(
    'Contents/content.hpf',
    element(
      'opf:package',
      { ...HWPX_NAMESPACES, version: '', 'unique-identifier': '', id: '' },
      element(
        'opf:metadata',
        {},
        element('opf:title', {}, escapeXml(title)),
        element('opf:language', {}, 'ko'),
        meta('creator', 'Tarvexbrd'),
        meta('subject', ''),
        meta('description', ''),
        meta('keyword', ''),
      ),
      element(
        'opf:manifest',
        {},
        ...Object.entries(files).map(([id, href]) =>
          element('opf:item', { id, href, 'media-type': 'application/xml' }),
        ),
        ...pictures.map(({ id, href, mime }) => element('opf:item', { id, href, 'media-type': mime, isEmbeded: 1 })),
      ),
      element(
        'opf:spine',
        {},
        ...['header', 'section0'].map((idref) => element('opf:itemref', { idref, linear: 'yes' })),
      ),
    ),
  );
}

export function containerPart(): ZipPart {
  const rootFiles = {
    'Contents/content.hpf': 'application/hwpml-package+xml',
    'Preview/PrvText.txt': 'text/plain',
    'META-INF/container.rdf': 'application/rdf+xml',
  };
  const items = Object.entries(rootFiles).map(([path, type]) =>
    element('ocf:rootfile', { 'full-path': path, 'media-type': type }),
  );
  const namespaces = {
    'xmlns:ocf': 'urn:oasis:names:tc:opendocument:xmlns:container',
    'xmlns:hpf': HWPX_NAMESPACES['xmlns:hpf'],
  };
  return xmlPart(
    'META-INF/container.xml',
    element('ocf:container', namespaces, element('ocf:rootfiles', {}, ...items)),
  );
}

export function containerDescriptionPart(): ZipPart {
  const described = (about: string, ...facts: string[]) => element('rdf:Description', { 'rdf:about': about }, ...facts);
  const type = (name: string) => element('rdf:type', { 'rdf:resource': PACKAGE_RDF + name });
  const parts = [
    ['Contents/header.xml', 'HeaderFile'],
    ['Contents/section0.xml', 'SectionFile'],
  ] as const;
  return xmlPart(
    'META-INF/container.rdf',
    element(
      'rdf:RDF',
      { 'xmlns:rdf': RDF },
      ...parts.flatMap(([path, kind]) => [
        described('', element('ns0:hasPart', { 'xmlns:ns0': PACKAGE_RDF, 'rdf:resource': path })),
        described(path, type(kind)),
      ]),
      described('', type('Document')),
    ),
  );
}

export function manifestPart(): ZipPart {
  const namespace = { 'xmlns:odf': 'urn:oasis:names:tc:opendocument:xmlns:manifest:1.0' };
  return xmlPart('META-INF/manifest.xml', element('odf:manifest', namespace));
}
