/**
 * Removes the links through which an office program would load something from outside of a file. Files come from
 * anyone. Without this, a link could copy a private image of this computer into a shared file, or call an address in the
 * local network. Hyperlinks are kept, because they are only followed when the user clicks them.
 */
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import { codedError } from '../../../shared/errors/codedError.ts';
import { attributesOf, type XmlAttribute } from '../../../shared/office/xmlElements.ts';
import { walkXmlTags } from '../../../shared/office/xmlTags.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';

type Archive = Awaited<ReturnType<typeof files.loadZipArchive>>;

interface LinkedElement {
  element: string;
  attributes: readonly XmlAttribute[];
  contentStart: number;
}

interface Link {
  start: number;
  end: number;
  replacement: string;
}

const ZIP = 'PK\u0003\u0004';
const GZIP = '\u001f\u008b';
const UTF_32 = /^(?:\u00ff\u00fe\0\0|\0\0\u00fe\u00ff|(?:[^\0]\0{3}|\0{3}[^\0]){2})/;
const BYTE_ORDER_MARK = /^(?:\u00ef\u00bb\u00bf|\u00ff\u00fe|\u00fe\u00ff)/;
/** The encodings in which tags have the same bytes as in ASCII. */
const ASCII_BASED = /^(?:utf-?8|us-ascii|ascii|iso-8859-\d+|windows-125\d|euc-kr)$/i;
/** Drawing programs declare names for their namespaces. All other document types could hide links. */
const HARMLESS_DOCTYPE = /<!DOCTYPE[^[<>]*(?:\[(?:\s|<!ENTITY\s+[\w.:-]+\s+(?:"[^"<&%]*"|'[^'<&%]*')\s*>)*\]\s*)?>/;
/** Fast, because the archives are only for an editor or a conversion. Without a time, equal files stay identical. */
const REWRITE = { compressionLevel: 1, modified: new Date(1980, 0, 1) };
/** Enough to recognize the type of a file. */
const START_BYTES = 1024;
const SMALL_BYTES = 256 * 1024;
const MAX_READ_BYTES = 256 * 1024 * 1024;
/** Charts contain workbooks, and these may contain further files. */
const MAX_DEPTH = 3;

const RELATIONSHIPS = /(^|\/)_rels\/([^/]*)\.rels$/;
/** These elements use a link only when the user clicks them. The shapes are from old Word files. */
const CLICKABLE =
  /^(?:a|area-[a-z]+|bibliography-mark|event-listener|hyperlink|hlink(?:Click|Hover|MouseOver)|shape|rect|roundrect|oval|line|polyline|arc|curve|group)$/;
/** Refers to another workbook. Its last values are stored in this one, and LibreOffice is set to never update them. */
const WORKBOOK = 'externalBook';
/** The main parts of OpenDocument files. Word files have parts with some of these names, but another first element. */
const DOCUMENT_PART = /(?:^|\/)(?:content|styles|settings|meta)\.xml$/i;
/** These attributes of OpenDocument files always contain an address, which can be relative. */
const ADDRESS = /^(?:href|image-data|src|resource|schema|action|archive|base|datasource)$/;
/** These attributes contain text, except in the settings of form controls and plug-ins. */
const TEXT = /^xmlns|(?:value|title|label|transformation)$/;
const SETTING = /^(?:property|list-property|param)$/;
const ABSOLUTE = /^\s*(?:(?:[a-z][a-z\d+.-]*:)?[\\/]{2}|file:|[a-z]:[\\/])/i;
/** The template that a document was created from, and similar information. */
const INVISIBLE = /^(?:template|auto-reload|document.*)$/;
/** The address of a color or pattern table that belongs to the program, not to the file. */
const OWN_TABLE = /^\s*(?:\$\(|$)/;
/** No program can load anything from this address. */
const NOWHERE = 'about:blank';
/**
 * The types of links whose content users see. Linked objects and charts contain a picture or their values. A hyperlink is removed
 * only if it is used for an image.
 */
const VISIBLE_TYPE = /\/(?:image|audio|video|media|hyperlink)$/;

/**
 * Returns true if images or other content of the file will be missing. Always writes a new archive, even if there was
 * nothing to remove: programs find the entries of a ZIP file in different ways, so an office program could read entries
 * that were not checked here.
 */
export async function removeExternalLinks(file: string): Promise<boolean> {
  if (!(await startsAsZip(file))) return false;
  try {
    const { bytes, isVisible } = await files.withZipArchive(file, (archive) => rewriteArchive(archive, 0));
    await files.writeFile(file, bytes);
    return isVisible;
  } catch (cause) {
    throw codedError('office_unsupported_file', { reason: 'damaged', cause });
  }
}

async function startsAsZip(file: string): Promise<boolean> {
  const handle = await files.open(file, 'r');
  try {
    const { buffer } = await handle.read(Buffer.alloc(ZIP.length), 0, ZIP.length, 0);
    return buffer.toString('latin1') === ZIP;
  } finally {
    await handle.close();
  }
}

async function rewriteArchive(archive: Archive, depth: number): Promise<{ bytes: Buffer; isVisible: boolean }> {
  if (depth > MAX_DEPTH) throw new Error('too many files within files');
  let isVisible = false;
  for (const entry of archive.entries()) {
    const cleaned = entry.folder ? null : await cleanEntry(archive, entry, depth);
    if (!cleaned) continue;
    archive.set(entry.name, cleaned.bytes);
    isVisible ||= cleaned.isVisible;
  }
  return { bytes: await files.generateZipBuffer(archive, REWRITE), isVisible };
}

/** Returns null if the entry can stay as it is. Its type is recognized by its content, as office programs do it. */
async function cleanEntry(archive: Archive, entry: ReturnType<Archive['entries']>[number], depth: number) {
  // Reading a small entry only once is faster.
  const small = entry.size <= SMALL_BYTES ? await entry.bytes() : null;
  const start = latin1((small ?? (await entry.start())).subarray(0, START_BYTES));
  const readAll = async () => small ?? entry.bytes();
  const isArchive = start.startsWith(ZIP);
  const isPacked = start.startsWith(GZIP);
  if (!isArchive && !isPacked && !isXml(start)) return null;
  if (entry.size > MAX_READ_BYTES) throw new Error(`${entry.name} is too large`);
  if (isArchive) return rewriteArchive(await files.loadZipArchive(await readAll()), depth + 1);
  const bytes = await readAll();
  const content = isPacked ? await promisify(gunzip)(bytes, { maxOutputLength: MAX_READ_BYTES }) : bytes;
  if (isPacked && !isXml(latin1(content.subarray(0, START_BYTES)))) return null;
  const { text, encode } = decodeXml(content);
  const { links, isVisible } = RELATIONSHIPS.test(entry.name)
    ? await linksOfRelationships(archive, entry.name, text)
    : linksOfElements(text, entry.name);
  if (links.length === 0) return null;
  return { bytes: encode(withoutLinks(text, links)), isVisible };
}

/** Parsers ignore white space before the first tag. In UTF-16, there is a zero byte beside each character. */
function isXml(start: string): boolean {
  const text = start.replace(BYTE_ORDER_MARK, '').replaceAll('\0', '').trimStart();
  return text.startsWith('<') || (text === '' && !start.startsWith('\0\0\0\0'));
}

/** Keeps the bytes of all characters, so that only the links change. */
function decodeXml(content: Uint8Array): { text: string; encode: (text: string) => Buffer } {
  const bytes = Buffer.from(content.buffer, content.byteOffset, content.byteLength);
  const [first = 0, second = 0] = bytes;
  if (UTF_32.test(latin1(bytes.subarray(0, 8)))) throw new Error('UTF-32 is not supported');
  const isBigEndian = first === 0xfe || (first === 0 && second !== 0);
  if (isBigEndian || first === 0xff || (first !== 0 && second === 0 && bytes.length > 1)) {
    const text = (isBigEndian ? Buffer.from(bytes).swap16() : bytes).toString('utf16le');
    const encode = (changed: string) => Buffer.from(changed, 'utf16le');
    return { text, encode: isBigEndian ? (changed) => encode(changed).swap16() : encode };
  }
  const text = latin1(bytes);
  const encoding = /^[^<]*<\?xml[^>]*?encoding\s*=\s*["']([^"']*)/.exec(text)?.[1] ?? 'utf-8';
  if (!ASCII_BASED.test(encoding)) throw new Error(`the encoding ${encoding} is not supported`);
  return { text, encode: (changed) => Buffer.from(changed, 'latin1') };
}

/** Finds the links of OpenDocument files and of vector images. */
function linksOfElements(text: string, partName: string) {
  const links: Link[] = [];
  let isVisible = false;
  let contentEnd = 0;
  let isDocument: boolean | null = DOCUMENT_PART.test(partName) ? null : false;
  if (isDocument === false && !text.includes('href')) return { links, isVisible };
  visitElements(text, ({ element, attributes, contentStart }) => {
    // The first element decides.
    isDocument ??= element.startsWith('document');
    if (CLICKABLE.test(element)) return;
    const found = attributes.filter(({ name, value }) =>
      (isDocument ? ADDRESS.test(localName(name)) : localName(name) === 'href')
        ? leadsOutside(value)
        : isDocument && ABSOLUTE.test(value) && (SETTING.test(element) || !TEXT.test(name)),
    );
    links.push(...found.map(linkOf));
    isVisible ||= found.length > 0 && !INVISIBLE.test(element);
    if (!isDocument || element !== 'config-item' || !attributes.some(({ value }) => /url$/i.test(value))) return;
    // Searching again for each of many elements could block the program for hours.
    if (contentEnd < contentStart) contentEnd = text.indexOf('</', contentStart);
    if (contentEnd < 0) throw new Error('an element is not closed');
    if (OWN_TABLE.test(text.slice(contentStart, contentEnd))) return;
    links.push({ start: contentStart, end: contentEnd, replacement: '' });
  });
  return { links, isVisible };
}

/**
 * Finds the links of Word, Excel and PowerPoint files, which are listed beside the part that uses them. Whether one is a
 * hyperlink depends on the elements that use it: office programs ignore the type that it states.
 */
async function linksOfRelationships(archive: Archive, name: string, text: string) {
  const external: { id: string; type: string; target: XmlAttribute | undefined }[] = [];
  visitElements(text, ({ attributes }) => {
    const attributeValue = (wanted: string) => attributes.find((attribute) => attribute.name === wanted)?.value ?? '';
    if (attributeValue('TargetMode') !== 'External') return;
    const target = attributes.find((attribute) => attribute.name === 'Target');
    external.push({ id: attributeValue('Id'), type: attributeValue('Type'), target });
  });
  if (external.length === 0) return { links: [], isVisible: false };

  const ids = new Set(external.map(({ id }) => id));
  const loaded = new Set<string>();
  const source = archive.entry(name.replace(RELATIONSHIPS, '$1$2'));
  visitElements(source ? decodeXml(await source.bytes()).text : '', ({ element, attributes }) => {
    if (CLICKABLE.test(element) || element === WORKBOOK) return;
    for (const { value } of attributes) if (ids.has(value)) loaded.add(value);
  });
  const removed = external.filter(
    ({ id, target }) => target && target.value !== NOWHERE && (!source || loaded.has(id)),
  );
  return {
    links: removed.flatMap(({ target }) => (target ? linkOf(target) : [])),
    isVisible: removed.some(({ type }) => VISIBLE_TYPE.test(type)),
  };
}

function visitElements(text: string, visit: (found: LinkedElement) => void): void {
  const doctype = HARMLESS_DOCTYPE.exec(text)?.[0] ?? '';
  const source = doctype ? text.replace(doctype, () => ' '.repeat(doctype.length)) : text;
  walkXmlTags(source, 0, source.length, ({ kind, name, start, end }) => {
    if (kind === 'close') return undefined;
    const attributes = attributesOf({ name, source, start, contentStart: end });
    visit({ element: localName(name), attributes, contentStart: end });
    return undefined;
  });
}

/** A path inside of the file is relative, and never leads to a parent folder. */
function leadsOutside(address: string): boolean {
  if (address.startsWith('#') || address === NOWHERE) return false;
  const embedded = /^data:[^,]*;base64,([\sa-z\d+/]*)/i.exec(address)?.[1];
  if (embedded === undefined) return /^[\\/]|:|\.\.|%2e|&\w+;/i.test(address);
  // An embedded vector image could have links of its own.
  const start = latin1(Buffer.from(embedded.slice(0, 1024), 'base64'));
  return start.startsWith(GZIP) || isXml(start);
}

const linkOf = ({ name, start, end }: XmlAttribute): Link => ({ start, end, replacement: ` ${name}="${NOWHERE}"` });

function withoutLinks(text: string, links: readonly Link[]): string {
  let changed = '';
  let at = 0;
  for (const { start, end, replacement } of links) {
    changed += text.slice(at, start) + replacement;
    at = end;
  }
  return changed + text.slice(at);
}

function localName(name: string): string {
  return name.slice(name.indexOf(':') + 1);
}

function latin1(bytes: Uint8Array): string {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('latin1');
}
