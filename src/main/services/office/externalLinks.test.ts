/*
 * Builds small office files full of links to a private image and to a local server, and checks
 * that removeExternalLinks takes these out while ordinary hyperlinks stay. The builders write
 * OpenDocument and Office Open XML packages by hand, so that each link sits in a known place.
 * Other tests cover odd spellings, embedded files, and archives with a second table of contents.
 * The last one has LibreOffice convert the cleaned files, and looks for the image in the PDFs and
 * for requests at the server. All of them share one temporary folder and the links that beforeAll
 * fills in.
 */
import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { promisify } from 'node:util';
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { removeExternalLinks } from './externalLinks.ts';

const LIBRE_OFFICE = '/usr/bin/soffice';
const KEPT = 'https://example.com/catalog';
/**
 * An uncommon width, by which the last test recognizes the image in a PDF.
 */
const WIDTH = 37;
let folder: string;
/** The addresses of a private image on this computer and of a server in the local network. */
let links: string[];
/**
 * Collects what reaches the server during all tests. The last test expects it to be empty.
 */
const requests: string[] = [];
const server = createServer(({ url }, response) => {
  requests.push(String(url));
  response.end();
});

// Port 0 lets the system choose a free port, so the second link can only be built once the server
// listens. Code that runs while the module loads would still find the links undefined.
beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'external-links-'));
  const image = join(folder, 'private.png');
  await sharp({ create: { width: WIDTH, height: 41, channels: 3, background: 'red' } }).toFile(image);
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  links = [pathToFileURL(image).href, `http://127.0.0.1:${(server.address() as AddressInfo).port}/pixel.png`];
});
afterAll(() => {
  server.close();
  rmSync(folder, { recursive: true });
});

type Parts = Record<string, string>;

const zip = (parts: Parts) => zipSync(Object.fromEntries(Object.entries(parts).map(([n, text]) => [n, strToU8(text)])));
const svgWith = (link: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"><image href="${link}" width="9" height="9"/></svg>`;

/**
 * Builds an OpenDocument package with the links in several places: as images in the body, inside
 * an embedded SVG, and as the address of a bitmap table in the settings. Text documents also carry
 * them in form controls and in an XForms instance. The hyperlink to the catalog is the one address
 * that has to survive.
 */
function openDocument(kind: 'text' | 'spreadsheet' | 'presentation'): Parts {
  const type = `application/vnd.oasis.opendocument.${kind}`;
  const frame = (link: string) =>
    `<draw:frame svg:width="3cm" svg:height="3cm"><draw:image xlink:href="${link}"/></draw:frame>`;
  // Three frames: one for each link, and one for an image within the package, which itself refers
  // to the private image. Cleaning the content alone would leave that last link in place.
  const shapes = [...links, 'Pictures/own.svg'].map(frame).join('');
  const text = `<text:p><text:a xlink:href="${KEPT}">Catalog</text:a></text:p>`;
  const [image = '', address = ''] = links;
  // Three ways in which a form names a resource: an attribute of the button, a property whose name
  // is ImageURL, and the source of an XForms instance. In the property, only the name tells that
  // the value is an address.
  const forms = `<office:forms><form:form><form:button form:image-data="${image}"/><form:properties><form:property form:property-name="ImageURL" office:string-value="${address}"/></form:properties></form:form><xforms:model id="m"><xforms:instance id="i" src="${address}"/></xforms:model></office:forms>`;
  const body = {
    text: `${forms}${text}<text:p>${shapes}</text:p>`,
    spreadsheet: `<table:table table:name="A"><table:shapes>${shapes}</table:shapes><table:table-row><table:table-cell>${text}</table:table-cell></table:table-row></table:table>`,
    presentation: `<draw:page>${shapes}<draw:frame svg:width="9cm" svg:height="2cm"><draw:text-box>${text}</draw:text-box></draw:frame></draw:page>`,
  }[kind];
  const name = (prefix: string, rest: string) => `xmlns:${prefix}="urn:oasis:names:tc:opendocument:xmlns:${rest}:1.0"`;
  const names = `${name('office', 'office')} ${name('table', 'table')} ${name('text', 'text')} ${name('draw', 'drawing')} ${name('svg', 'svg-compatible')} ${name('form', 'form')} ${name('config', 'config')} xmlns:xforms="http://www.w3.org/2002/xforms" xmlns:xlink="http://www.w3.org/1999/xlink"`;
  const table = `<config:config-item config:name="BitmapTableURL" config:type="string">${address}</config:config-item>`;
  return {
    mimetype: type,
    'content.xml': `<office:document-content ${names}><office:body><office:${kind}>${body}</office:${kind}></office:body></office:document-content>`,
    'settings.xml': `<office:document-settings ${names}><office:settings><config:config-item-set config:name="ooo:configuration-settings">${table}</config:config-item-set></office:settings></office:document-settings>`,
    'Pictures/own.svg': svgWith(image),
    'META-INF/manifest.xml': `<m:manifest ${name('m', 'manifest')}><m:file-entry m:full-path="/" m:media-type="${type}"/><m:file-entry m:full-path="content.xml" m:media-type="text/xml"/><m:file-entry m:full-path="settings.xml" m:media-type="text/xml"/><m:file-entry m:full-path="Pictures/own.svg" m:media-type="image/svg+xml"/></m:manifest>`,
  };
}

const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const A = 'xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main"';

/**
 * A target with a colon counts as an address outside the package and is marked as external. So
 * 'slides/slide1.xml' stays internal, while an address that starts with 'file:' or 'http:' becomes
 * external.
 */
function relationships(...targets: readonly (readonly [id: string, type: string, target: string])[]): string {
  const rows = targets.map(([id, type, target]) => {
    const mode = target.includes(':') ? ' TargetMode="External"' : '';
    return `<Relationship Id="${id}" Type="${OFFICE}/${type}" Target="${target}"${mode}/>`;
  });
  return `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${rows.join('')}</Relationships>`;
}

/** The second image claims to be a hyperlink. Office programs load it nevertheless. */
const linked = () =>
  [
    ['i0', 'image', links[0] ?? ''],
    ['i1', 'hyperlink', links[1] ?? ''],
    ['link', 'hyperlink', KEPT],
  ] as const;

/**
 * Adds what each Office Open XML package needs around its own parts: the content types, and the
 * root relationship that leads to the main part. A slide, sheet or drawing is declared only if the
 * package has it, so that no declaration points to a part that doesn't exist.
 */
function package_(main: string, type: string, parts: Parts): Parts {
  const typeOf = `application/vnd.openxmlformats-officedocument.${type}.main+xml`;
  const part = (name: string, kind: string) =>
    name in parts
      ? `<Override PartName="/${name}" ContentType="application/vnd.openxmlformats-officedocument.${kind}+xml"/>`
      : '';
  const others = [
    part('ppt/slides/slide1.xml', 'presentationml.slide'),
    part('xl/worksheets/sheet1.xml', 'spreadsheetml.worksheet'),
    part('xl/drawings/drawing1.xml', 'drawing'),
  ];
  return {
    '[Content_Types].xml': `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="xml" ContentType="application/xml"/><Override PartName="/${main}" ContentType="${typeOf}"/>${others.join('')}</Types>`,
    '_rels/.rels': relationships(['r', 'officeDocument', main]),
    ...parts,
  };
}

/**
 * Uses r:link, not r:embed, so the picture is taken from the target of the relationship instead of
 * from a part of the package.
 */
const fill = (id: string) => `<a:blip r:link="${id}"/><a:stretch><a:fillRect/></a:stretch>`;
/**
 * Gives the shape a size of 914400 units, which is one inch, so that the picture has an area to be
 * drawn in.
 */
const place = (prefix: string) =>
  `<${prefix}:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="914400" cy="914400"/></a:xfrm><a:prstGeom prst="rect"/></${prefix}:spPr>`;

/**
 * One slide with two linked pictures and a text with a hyperlink. The ids i0, i1 and link are
 * resolved by the slide's own relationships, which linked() supplies.
 */
function presentation(): Parts {
  const P = `xmlns:p="http://schemas.openxmlformats.org/presentationml/2006/main" xmlns:r="${OFFICE}" ${A}`;
  const image = (id: string) =>
    `<p:pic><p:nvPicPr><p:cNvPr id="2" name=""/><p:cNvPicPr/><p:nvPr/></p:nvPicPr><p:blipFill>${fill(id)}</p:blipFill>${place('p')}</p:pic>`;
  const text = `<p:sp><p:nvSpPr><p:cNvPr id="3" name=""/><p:cNvSpPr/><p:nvPr/></p:nvSpPr>${place('p')}<p:txBody><a:bodyPr/><a:p><a:r><a:rPr><a:hlinkClick r:id="link"/></a:rPr><a:t>Catalog</a:t></a:r></a:p></p:txBody></p:sp>`;
  return package_('ppt/presentation.xml', 'presentationml.presentation', {
    'ppt/presentation.xml': `<p:presentation ${P}><p:sldIdLst><p:sldId id="256" r:id="s"/></p:sldIdLst><p:sldSz cx="9144000" cy="6858000"/></p:presentation>`,
    'ppt/_rels/presentation.xml.rels': relationships(['s', 'slide', 'slides/slide1.xml']),
    'ppt/slides/slide1.xml': `<p:sld ${P}><p:cSld><p:spTree><p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr/>${image('i0')}${image('i1')}${text}</p:spTree></p:cSld></p:sld>`,
    'ppt/slides/_rels/slide1.xml.rels': relationships(...linked()),
  });
}

/**
 * The pictures belong to the drawing and the hyperlink of the cell to the sheet, so links are
 * spread over two relationship parts. The drawing's part lists the catalog as well, although no
 * element of the drawing uses it.
 */
function workbook(): Parts {
  const S = `xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main" xmlns:r="${OFFICE}"`;
  const X = 'xmlns:x="http://schemas.openxmlformats.org/drawingml/2006/spreadsheetDrawing"';
  const image = (id: string) =>
    `<x:oneCellAnchor><x:from><x:col>1</x:col><x:colOff>0</x:colOff><x:row>1</x:row><x:rowOff>0</x:rowOff></x:from><x:ext cx="914400" cy="914400"/><x:pic><x:nvPicPr><x:cNvPr id="2" name=""/><x:cNvPicPr/></x:nvPicPr><x:blipFill>${fill(id)}</x:blipFill>${place('x')}</x:pic><x:clientData/></x:oneCellAnchor>`;
  return package_('xl/workbook.xml', 'spreadsheetml.sheet', {
    'xl/workbook.xml': `<workbook ${S}><sheets><sheet name="A" sheetId="1" r:id="s"/></sheets></workbook>`,
    'xl/_rels/workbook.xml.rels': relationships(['s', 'worksheet', 'worksheets/sheet1.xml']),
    'xl/worksheets/sheet1.xml': `<worksheet ${S}><sheetData><row r="1"><c r="A1"><v>1</v></c></row></sheetData><hyperlinks><hyperlink ref="A1" r:id="link"/></hyperlinks><drawing r:id="d"/></worksheet>`,
    'xl/worksheets/_rels/sheet1.xml.rels': relationships(
      ['d', 'drawing', '../drawings/drawing1.xml'],
      ['link', 'hyperlink', KEPT],
    ),
    'xl/drawings/drawing1.xml': `<x:wsDr ${X} ${A} xmlns:r="${OFFICE}">${image('i0')}${image('i1')}</x:wsDr>`,
    'xl/drawings/_rels/drawing1.xml.rels': relationships(...linked()),
  });
}

/**
 * One paragraph with a hyperlink and two linked pictures, all resolved by the relationships of the
 * document part.
 */
function wordDocument(): Parts {
  const W = `xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" xmlns:r="${OFFICE}" ${A}`;
  const PIC = 'http://schemas.openxmlformats.org/drawingml/2006/picture';
  const image = (id: string) =>
    `<w:r><w:drawing><wp:inline xmlns:wp="http://schemas.openxmlformats.org/drawingml/2006/wordprocessingDrawing"><wp:extent cx="914400" cy="914400"/><wp:docPr id="2" name=""/><a:graphic><a:graphicData uri="${PIC}"><pic:pic xmlns:pic="${PIC}"><pic:nvPicPr><pic:cNvPr id="2" name=""/><pic:cNvPicPr/></pic:nvPicPr><pic:blipFill>${fill(id)}</pic:blipFill>${place('pic')}</pic:pic></a:graphicData></a:graphic></wp:inline></w:drawing></w:r>`;
  return package_('word/document.xml', 'wordprocessingml.document', {
    'word/document.xml': `<w:document ${W}><w:body><w:p><w:hyperlink r:id="link"><w:r><w:t>Catalog</w:t></w:r></w:hyperlink>${image('i0')}${image('i1')}</w:p></w:body></w:document>`,
    'word/_rels/document.xml.rels': relationships(...linked()),
  });
}

/**
 * The values are functions, because the links don't exist before beforeAll has run. 'renamed.pptx'
 * holds an OpenDocument presentation, so a choice of cleaner by the extension alone would go
 * wrong.
 */
const FILES = {
  'a.odt': () => openDocument('text'),
  'a.ods': () => openDocument('spreadsheet'),
  'a.odp': () => openDocument('presentation'),
  'renamed.pptx': () => openDocument('presentation'),
  'a.docx': wordDocument,
  'a.xlsx': workbook,
  'a.pptx': presentation,
};

test('removes links to other files, and keeps hyperlinks', async () => {
  for (const [name, parts] of Object.entries(FILES)) {
    const file = join(folder, name);
    writeFileSync(file, zip(parts()));
    // The name is part of the compared value, so that a failure shows which file it concerns.
    expect([name, await removeExternalLinks(file)]).toEqual([name, true]);
    const texts = Object.values(unzipSync(readFileSync(file))).map((part) => strFromU8(part));
    // Searches each unpacked part for the two links and the catalog. Exactly the catalog may
    // remain, which catches both a forgotten link and a removed hyperlink.
    const remaining = [...links, KEPT].filter((link) => texts.some((text) => text.includes(link)));
    expect([name, remaining]).toEqual([name, [KEPT]]);
    const cleaned = readFileSync(file);
    // A second run finds nothing, reports false and leaves the file byte for byte as it was.
    expect([name, await removeExternalLinks(file)]).toEqual([name, false]);
    expect(readFileSync(file)).toEqual(cleaned);
  }
});

test('finds links in embedded files and in unusual spellings', async () => {
  const [image = ''] = links;
  // The entity only shortens a namespace, as drawing programs write it, and the link is an
  // ordinary hyperlink. Refusing each document that declares an entity would reject such drawings.
  const harmless =
    '<!DOCTYPE svg [<!ENTITY ns "http://www.w3.org/2000/svg">]><svg xmlns="&ns;"><a href="https://a.b"/></svg>';
  // Each case is the only part of an archive. True means that a link was removed, false that there
  // was none, and 'refused' that the call failed. In the character references, '&#102;ile' reads
  // as 'file', so a search of the raw text would miss it. In the entity case the element appears
  // only once the entity is expanded.
  const cases: Record<string, [part: string | Uint8Array, isRemoved: boolean | 'refused']> = {
    'another prefix': [`<o xmlns:링크="http://www.w3.org/1999/xlink" 링크:href='${image}'/>`, true],
    'character references': [`<o href="${image.replace('file', '&#102;ile')}"/>`, true],
    'a parent folder': ['<o href="../other.png"/>', true],
    'UTF-16': [new Uint8Array(Buffer.from(`\ufeff<o href="${image}"/>`, 'utf16le')), true],
    'an embedded workbook': [zip(workbook()), true],
    'an image within an image': [
      `<svg><image href="data:image/png;base64,${Buffer.from(svgWith(image)).toString('base64')}"/></svg>`,
      true,
    ],
    'an entity': [`<!DOCTYPE o [<!ENTITY e "&#60;o href='${image}'/>">]><o>&e;</o>`, 'refused'],
    // Read without care, this takes minutes.
    'many types of documents': [`<o href=""/>${'<!DOCTYPE '.repeat(200_000)}`, 'refused'],
    'UTF-32': [
      new Uint8Array(Buffer.from([...'<o/>'].flatMap((letter) => [letter.charCodeAt(0), 0, 0, 0]))),
      'refused',
    ],
    'an unknown encoding': ['<?xml version="1.0" encoding="UTF-7"?><o/>', 'refused'],
    'parts of the file': ['<o href="#page"><o href="./Object 1"/><o href="Pictures/a.png"/></o>', false],
    'a drawing program': [harmless, false],
    'an image': [new Uint8Array([0x89, 0x50, 0x4e, 0x47]), false],
    'empty data': [new Uint8Array(2000), false],
  };
  for (const [name, [part, expected]] of Object.entries(cases)) {
    const file = join(folder, 'case.odt');
    writeFileSync(file, zipSync({ part: typeof part === 'string' ? strToU8(part) : part }));
    // Turns each rejection into 'refused', whatever its error, so a case can't tell one reason for
    // refusing from another.
    const result = await removeExternalLinks(file).catch(() => 'refused');
    expect([name, result]).toEqual([name, expected]);
  }
});

/**
 * Has two tables of contents. This program uses the offset in the end record, which leads to the first one. LibreOffice
 * uses the position of the end record, which follows the second one.
 */
function withHiddenDocument(harmless: Uint8Array, hidden: Uint8Array): Buffer {
  const shown = Buffer.from(harmless);
  const other = Buffer.from(hidden);
  // The end record has 22 bytes if the archive has no comment, and the offset of the table is at
  // its byte 16, thus 6 bytes before the end of the file.
  const tableOf = (archive: Buffer) => archive.readUInt32LE(archive.length - 6);
  // A view into the copy, not a copy of its own, so the offsets written below end up in the joined
  // file.
  const table = other.subarray(tableOf(other), -22);
  // Moves the offset at byte 42 of each entry. A reader that goes by the end record takes the gap
  // before the table for data put in front. With uncompressed files of 54 and 6 bytes named a.txt,
  // the tables start at 89 and 41, so offset 0 becomes 48. The end record is at 232 and the table
  // at 232 − 51 = 181, which makes the gap 181 − 89 = 92. Then 92 + 48 = 140 is where the hidden
  // file starts.
  for (let at = 0; at >= 0; at = table.indexOf('PK\u0001\u0002', at + 1)) {
    table.writeUInt32LE(table.readUInt32LE(at + 42) + tableOf(shown) - tableOf(other), at + 42);
  }
  // Only the end record of the harmless archive is kept. Its table size must fit the hidden table
  // too, which holds if both archives have entries with the same names.
  return Buffer.concat([shown.subarray(0, -22), other.subarray(0, -22), shown.subarray(-22)]);
}

// Level 0 stores the texts uncompressed, so the word can be searched for in the bytes of the file.
test('leaves nothing of a second document that only other programs would find', async () => {
  const shown = zipSync({ 'a.txt': strToU8('shown '.repeat(9)) }, { level: 0 });
  const archive = withHiddenDocument(shown, zipSync({ 'a.txt': strToU8('hidden') }, { level: 0 }));
  // Tried once as the document itself and once as a part embedded in another archive.
  for (const content of [archive, zipSync({ 'embedded.xlsx': archive }, { level: 0 })]) {
    const file = join(folder, 'hidden.odt');
    writeFileSync(file, content);
    // The result is false although the file has to change: it reports removed links, and the
    // hidden document contained none.
    expect(await removeExternalLinks(file)).toBe(false);
    const parts = Object.values(unzipSync(readFileSync(file)));
    expect(parts.map((part) => strFromU8(part)).filter((part) => part.includes('hidden'))).toEqual([]);
    // Unpacking follows just one table of contents, so the raw bytes are searched as well.
    expect(readFileSync(file).includes('hidden')).toBe(false);
  }
});

// An address in a cell value or a bibliography entry is only text, and the settings value starts
// with a variable of the program instead of leading to another file. All of these stay as they
// are. The link to the template is replaced by about:blank, yet the result is still false, so
// callers don't learn of it.
test('keeps texts that look like links, and reports nothing for a document that was made from a template', async () => {
  const file = join(folder, 'template.ods');
  const root = 'xmlns:office="urn:oasis:names:tc:opendocument:xmlns:office:1.0"';
  const texts = `<office:document-content ${root}><table:table-cell office:string-value="${KEPT}"/><text:bibliography-mark text:url="${KEPT}"/></office:document-content>`;
  const settings = `<office:document-settings ${root}><config:config-item config:name="BitmapTableURL">$(user)/config/standard.sob</config:config-item></office:document-settings>`;
  const meta = `<office:document-meta ${root}><meta:template xlink:href="../Report.ott"/></office:document-meta>`;
  writeFileSync(file, zip({ 'content.xml': texts, 'settings.xml': settings, 'meta.xml': meta }));
  expect(await removeExternalLinks(file)).toBe(false);
  const parts = Object.values(unzipSync(readFileSync(file))).map((part) => strFromU8(part));
  expect(parts).toEqual([texts, settings, meta.replace('../Report.ott', 'about:blank')]);
});

test.skipIf(!existsSync(LIBRE_OFFICE))(
  'leaves nothing that LibreOffice would load, even without its settings',
  async () => {
    const source = join(folder, 'source');
    const output = join(folder, 'output');
    for (const made of [source, output]) mkdirSync(made);
    for (const [name, parts] of Object.entries(FILES)) {
      // The converter names each PDF after the base name of its source, so a.odt and a.ods would
      // both become a.pdf. The last three letters keep them apart: 'a.odt' becomes 'a-odt.odt',
      // and 'a.docx' becomes 'a-ocx.docx'.
      const file = join(source, name.replace('.', `-${name.slice(-3)}.`));
      writeFileSync(file, zip(parts()));
      await removeExternalLinks(file);
    }
    const { 'settings.xml': _, ...hidden } = openDocument('spreadsheet');
    // The harmless twin has the same part names, which gives both tables the same size, but
    // about:blank in place of the two links. The pattern needs '://' right after 'http', so the
    // https address of the catalog stays. The filler is random because repeated text would shrink
    // to almost nothing when zipped.
    const shown = Object.fromEntries(
      Object.entries(hidden).map(([name, text]) => [
        name,
        text.replaceAll(/(?:file|http):\/\/\/?[^"<]+\.png/g, 'about:blank'),
      ]),
    );
    // Longer than the hidden document, so that no offset becomes negative.
    shown['content.xml'] += `<!--${randomBytes(9000).toString('hex')}-->`;
    const withTwoTables = join(source, 'two-tables.ods');
    writeFileSync(withTwoTables, withHiddenDocument(zip(shown), zip(hidden)));
    await removeExternalLinks(withTwoTables);
    const sources = readdirSync(source).map((name) => join(source, name));
    // A profile of its own keeps the conversion apart from the user's settings and from a
    // LibreOffice that is already running.
    const profile = `-env:UserInstallation=${pathToFileURL(join(folder, 'profile')).href}`;
    await promisify(execFile)(LIBRE_OFFICE, [
      profile,
      '--headless',
      '--convert-to',
      'pdf',
      '--outdir',
      output,
      ...sources,
    ]);
    // Latin-1 maps each byte to one character, so binary data can be searched as a string without
    // loss.
    const pdfs = readdirSync(output).map((name) => readFileSync(join(output, name), 'latin1'));
    // Checked first, because a file that failed to convert would leave no PDF, and the search for
    // the image would then pass without proving anything.
    expect(pdfs).toHaveLength(sources.length);
    // A PDF states the width of an embedded image in its dictionary, so a loaded private image
    // would show up as '/Width 37'.
    expect(pdfs.filter((pdf) => pdf.includes(`/Width ${WIDTH}`))).toEqual([]);
    expect(requests).toEqual([]);
  },
);
