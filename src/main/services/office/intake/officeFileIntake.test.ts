import { mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { writeDocx } from '../../../../../server/shared/officeFormats/docxWrite.ts';
import { writeHwpx } from '../../../../../server/shared/officeFormats/hwpxWrite.ts';
import { writeZip } from '../../../../../server/shared/officeFormats/zipWrite.ts';
import { rememberChosenFiles } from '../../file/localFileAccess.ts';
import { noteBlocksForHwpx, notePictures } from './noteBlocks.ts';
import { createOfficeFileIntake } from './officeFileIntake.ts';
import { inspectOfficeFile } from './officeKind.ts';

const compound = (stream: string) =>
  Buffer.concat([Buffer.from('d0cf11e0a1b11ae1', 'hex'), Buffer.alloc(600), Buffer.from(stream, 'utf16le')]);
/** A Hangul document with four sectors: the header, the table of the sectors, the list of the streams, and a text. */
function hangulFile(): Buffer {
  const file = Buffer.concat([compound('').subarray(0, 512), Buffer.alloc(3 * 512, 0xff)]);
  file.writeUInt16LE(9, 30); // The sectors have 2 ** 9 bytes.
  file.fill(0xff, 68).writeUInt32LE(0, 76); // The table is in the first sector.
  file.writeUInt32LE(1, 44); // It has only one sector.
  file.write('fdfffffffefffffffeffffff', 512, 'hex'); // The other three sectors are used.
  file.write('FileHeader', 1024, 'utf16le');
  return file;
}
/** Some programs don't mark the unused entries in the list of the table's sectors as free. */
function hangulFileWithOldEntries(): Buffer {
  const file = hangulFile();
  file.writeUInt32LE(70_000, 80);
  return file;
}
const zip = (parts: Record<string, string>) => writeZip(Object.entries(parts).map(([name, data]) => ({ name, data })));
const docx = writeDocx({ title: 'x', blocks: [] });
const hwpx = writeHwpx({ title: 'x', blocks: [] });
const workbook = { 'xl/workbook.xml': '<workbook/>' };

test.for([
  ['a.docx', docx, 'docx'],
  ['A.DOCX', docx, 'docx'],
  ['a.hwpx', hwpx, 'hwpx'],
  ['a.HWP', compound('FileHeader'), 'hwp'],
  ['whole.hwp', hangulFile(), 'hwp'],
  ['unmarked.hwp', hangulFileWithOldEntries(), 'hwp'],
  ['cut.hwp', hangulFile().subarray(0, 3 * 512), 'damaged'],
  ['old.hwp', Buffer.from('HWP Document File V3.00'), 'hwp'],
  ['protected.docx', compound('EncryptedPackage'), 'docx'],
  ['protected.xlsx', compound('EncryptedPackage'), 'encrypted'],
  ['a.hwp', docx, 'type'],
  ['a.pptx', docx, 'type'],
  ['a.exe', docx, 'type'],
  ['picture.docx', Buffer.from('\x89PNG'), 'type'],
  ['cut.docx', docx.subarray(0, docx.length - 100), 'damaged'],
  ['a.xlsx', zip(workbook), 'xlsx'],
  ['bomb.xlsx', zip({ ...workbook, 'xl/sharedStrings.xml': '<?xml version="1.0"?><!DOCTYPE a []><a/>' }), 'damaged'],
  ['long.hwpx', zip({ mimetype: 'application/hwp+zip'.padEnd(65) }), 'type'],
] as const)('accepts or refuses %s by its content', ([name, bytes, expected]) => {
  const inspected = inspectOfficeFile(name, bytes);
  expect('kind' in inspected ? inspected.kind : inspected.refused).toBe(expected);
});

test('uploads a converted spreadsheet as version 1 of an xlsx', async () => {
  const posted: [string, Record<string, unknown>][] = [];
  const intake = createOfficeFileIntake({
    dialogs: { open: async () => [] },
    application: { locale: 'ko' },
    api: {
      async post(path, body) {
        posted.push([path, body as Record<string, unknown>]);
        return { success: true, puts: { file: { url: 'https://store/x', headers: {} } }, file: body };
      },
    },
    fetchImpl: async () => new Response(null, { status: 412 }),
    readPreview: async () => null,
    convertSheet: async ({ name }) => (name.endsWith('.csv') ? { bytes: zip(workbook), converted: 'csv' } : null),
  });
  const request = { boardId: 'board_1', name: '물량 "1차".csv', bytes: Buffer.from('a,b') };
  expect(await intake.importBytes(request)).toMatchObject({ success: true, converted: 'csv' });
  expect(posted.map(([path]) => path)).toEqual(['/api/office-files/upload-url', '/api/office-files/create']);
  expect(posted[1]?.[1]).toMatchObject({ boardId: 'board_1', title: '물량 1차', kind: 'xlsx' });

  expect(await intake.importFile({ boardId: 'board_1' })).toMatchObject({ error: 'cancelled' });
  expect(await intake.importBytes({ ...request, bytes: new Uint8Array() })).toMatchObject({
    error: 'office_file_too_large',
  });
  expect(await intake.importBytes({ ...request, boardId: '../x' })).toMatchObject({
    error: 'office_file_input_invalid',
  });

  const path = join(await mkdtemp(join(tmpdir(), 'office-')), 'a.csv');
  await writeFile(path, 'a,b');
  const dropped = { boardId: 'board_1', name: 'a.csv', path };
  expect(await intake.importBytes(dropped), 'a file that the user has not chosen').toMatchObject({
    error: 'office_file_input_invalid',
  });
  rememberChosenFiles(path);
  expect(await intake.importBytes(dropped)).toMatchObject({ success: true, converted: 'csv' });
});

const paragraph = (children?: unknown[]) => ({ type: 'paragraph', content: [], ...(children && { children }) });
const nested = (depth: number, innermost: object): object =>
  depth === 0 ? innermost : paragraph([nested(depth - 1, innermost)]);

test('omits and counts content that a Hangul document cannot contain', () => {
  const png = Buffer.alloc(32);
  png.write('\x89PNG\r\n\x1a\n', 'latin1');
  png.write('IHDR', 12);
  png.writeUInt32BE(8, 16);
  png.writeUInt32BE(6, 20);
  const pictures = notePictures([
    { id: 'a', bytes: png },
    { id: 'webp', bytes: Buffer.from('RIFF0000WEBPVP8 and some more bytes') },
  ]);
  if (!pictures) throw new Error('The pictures were refused.');
  const blocks = [
    { type: 'image', id: 'a', children: [paragraph()] },
    { type: 'image', id: 'webp' },
    { type: 'estimate', children: [{ type: 'quote' }] },
    { type: 'imageRow', children: [{ type: 'image', id: 'a' }, { type: 'chart' }] },
    { type: 'codeBlock', content: [] },
    { type: 'table', content: { rows: [{ cells: [[{ type: 'text', text: 'x' }]] }, {}] } },
  ];
  const prepared = noteBlocksForHwpx(blocks, pictures);
  expect(prepared?.skipped).toBe(3);
  expect(prepared?.blocks.map(({ type }) => type)).toEqual(['image', 'quote', 'image', 'paragraph', 'table']);
  // Text that is indented below an image is one of its children.
  expect(prepared?.blocks[0]?.children).toHaveLength(1);
  expect(prepared?.blocks.at(-1)?.content).toEqual({
    rows: [{ cells: [{ type: 'tableCell', props: {}, content: [{ type: 'text', text: 'x' }] }] }, { cells: [] }],
  });
});

test.for([
  ['16 levels', [nested(16, paragraph())], true],
  ['an empty list at level 17', [nested(16, paragraph([]))], false],
  ['no list', {}, false],
  ['too much text', [{ type: 'paragraph', content: 'x'.repeat(4 * 1024 * 1024) }], false],
] as const)('accepts or refuses a note with %s', ([, blocks, isTaken]) => {
  expect(noteBlocksForHwpx(blocks, new Map()) !== null).toBe(isTaken);
});
