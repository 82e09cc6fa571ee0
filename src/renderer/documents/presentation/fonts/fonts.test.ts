import { expect, test } from 'vitest';
import { collectFontCharacters, readEmbeddedFontList, unwrapEmbeddedFont } from '../nalvePptxWriter.ts';
import { paragraphXml, readTestSlide, shapeXml } from '../testDecks.ts';
import { createByteReader, createByteWriter } from './byteStreams.ts';
import { createLzBitReader } from './lzBits.ts';
import { createRunLengthDecoder } from './lzcomp.ts';

/** Three glyphs, compressed and obfuscated: an outline with instructions, a space, and one that consists of another. */
const PACKED = bytesOf(
  'mwAAAIsAAAACAAIABAAAEFNQUFBQUC5QUNVQUDFWk9S2m1dXWbKtc05vXxRAJ3xXoACiwHIwXmhq18A/oUI34uWfft1AcE9ACPqHEpABEhcT2xgG/SXxlVadUXHzGBz8RNry8cugpBOkaHWjXJq8YTTCROXF5IIx/WE/FVj2EWIC99BHasu9g9qE28nOYFBQUdtV8fBQUFFNTdA=',
);

function bytesOf(base64: string): Uint8Array {
  return Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0));
}

function hexOf(bytes: Uint8Array): string {
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('');
}

function tablesOf(font: Uint8Array): Map<string, string> {
  const reader = createByteReader(font);
  reader.seek(4);
  const count = reader.u16();
  reader.seek(12);
  const entries = Array.from({ length: count }, () => {
    const tag = String.fromCharCode(...reader.bytes(4));
    reader.u32();
    return { tag, offset: reader.u32(), length: reader.u32() };
  });
  return new Map(entries.map(({ tag, offset, length }) => [tag, hexOf(font.slice(offset, offset + length))]));
}

test('converts an embedded font to TrueType', () => {
  const font = unwrapEmbeddedFont(PACKED);
  if (!font) throw new Error('The font was not unpacked');
  const tables = tablesOf(font);
  expect([...tables.keys()]).toEqual(['cvt ', 'glyf', 'head', 'loca', 'maxp']);
  expect(tables.get('cvt ')).toBe('000aff4200350032');
  const bounds = '0000006400350068';
  const outline = `0001${bounds}00020006b20708092f303533373203640400`;
  expect(tables.get('glyf')).toBe(`${outline}ffff0001000200030004000200000506`);
  expect(tables.get('loca')).toBe('000000000000001c0000001c0000002c');
});

test('returns plain fonts unchanged, and undefined for damaged ones', () => {
  const plain = Uint8Array.of(0, 1, 0, 0, ...new Array<number>(20).fill(0));
  expect(unwrapEmbeddedFont(plain)).toBe(plain);
  expect(unwrapEmbeddedFont(plain.slice(0, 15))).toBeUndefined();
  expect(unwrapEmbeddedFont(Uint8Array.of(...PACKED, 0))).toBeUndefined();
  for (let at = 16; at < PACKED.length; at++) {
    const damaged = PACKED.slice();
    damaged[at] = (damaged[at] ?? 0) ^ 0x5a;
    expect(() => unwrapEmbeddedFont(damaged)).not.toThrow();
  }
});

test('reads bits and run-length encoded bytes', () => {
  const bits = createLzBitReader(Uint8Array.of(0xa0));
  expect(Array.from({ length: 8 }, () => bits.inputBit())).toEqual([1, 0, 1, 0, 0, 0, 0, 0]);
  expect(() => bits.inputBit()).toThrow('unexpected end of LZ stream');
  const output = createByteWriter();
  const decoder = createRunLengthDecoder(output);
  for (const byte of [9, 5, 9, 0, 9, 3, 65]) decoder.save(byte);
  expect([...output.result()]).toEqual([5, 9, 65, 65, 65]);
});

test('lists embedded fonts', () => {
  const entry =
    '<p:embeddedFont><p:font typeface="A &amp; B"/><p:regular r:id="rId3"/><p:boldItalic r:id="rId4"/></p:embeddedFont>';
  expect(
    readEmbeddedFontList(`<p:presentation><p:embeddedFontLst>${entry}</p:embeddedFontLst></p:presentation>`),
  ).toEqual([
    { xml: entry, typeface: 'A & B', parts: { regular: 'rId3', boldItalic: 'rId4' }, relIds: ['rId3', 'rId4'] },
  ]);
});

test('collects the characters of edited texts by font', () => {
  const run = 'lang="ko-KR" b="1"';
  const fonts = '<a:latin typeface="Latin"/><a:ea typeface="East"/>';
  const text = paragraphXml('a 거a', { run: fonts }) + paragraphXml('b', { run });
  const slide = readTestSlide({
    slides: [{ elements: shapeXml({ text }) + shapeXml({ text: paragraphXml('unchanged') }) }],
  });
  expect(collectFontCharacters({ slides: [slide] })).toBeUndefined();
  if (slide.elements[0]) slide.elements[0].dirty = true;
  const found = [...(collectFontCharacters({ slides: [slide] }) ?? [])];
  expect(found.map(([key, codes]) => [key, String.fromCodePoint(...codes)])).toEqual([
    ['Latin|regular', 'a'],
    ['East|regular', '거'],
    ['Body|bold', 'b'],
  ]);
});
