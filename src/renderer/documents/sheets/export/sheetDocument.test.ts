import { expect, test } from 'vitest';
import { type PrintedCell, type PrintedSheet, sheetDocument } from './sheetDocument.ts';

const OPTIONS = { title: 'Offer <1>', language: 'en', fontFaceCss: '' };
const cell = (text: string, style: PrintedCell['style'] = {}): PrintedCell => ({ text, align: 'left', style });
const SHEET: PrintedSheet = {
  name: 'Offer',
  columns: [100, 0, 100],
  rows: [20, 20],
  cells: [
    [cell('Title'), cell(''), cell('')],
    [cell('Oak', { bd: { r: null } }), cell('hidden'), cell('3', { bd: { l: { s: 1, cl: { rgb: '#ff0000' } } } })],
  ],
  merges: [{ startRow: 0, endRow: 0, startColumn: 0, endColumn: 2 }],
  headRows: 1,
  hasGrid: true,
};

test('prints what the sheet shows, with the frozen rows on every page', () => {
  const html = sheetDocument([SHEET, { ...SHEET, rows: [], cells: [] }], OPTIONS) ?? '';
  expect(html).toContain('<html lang="en"><head><meta charset="utf-8"><title>Offer &lt;1&gt;</title>');
  expect(html).toMatch(/<thead><tr[^>]*><td colspan="2"[^>]*>Title<\/td><\/tr><\/thead><tbody><tr[^>]*><td[^>]*>Oak/);
  expect(html).not.toContain('hidden<');
  expect(html).not.toContain('<h2>');
  expect(sheetDocument([{ ...SHEET, rows: [], cells: [] }], OPTIONS)).toBeNull();
});

test('turns wide sheets and scales them down to the page', () => {
  const html = (columns: number[]) => sheetDocument([{ ...SHEET, columns }], OPTIONS);
  expect(html([300, 300, 0])).toMatch(/page:portrait"><table style="zoom:1\.0000/);
  expect(html([1000, 1064, 0])).toMatch(/page:landscape"><table style="zoom:0\.5000/);
});

test('prints a border that only one of two neighbors has, and no CSS from fonts of imported files', () => {
  const font = { ff: 'Arial";background:url(//x)' };
  const cells = [[cell('a', font), cell('b', { bd: { l: { s: 13, cl: { rgb: '#ff0000' } } } })]];
  const html = sheetDocument([{ ...SHEET, columns: [50, 50], rows: [20], cells, merges: [] }], OPTIONS) ?? '';
  expect(html).toContain('border-right:3px solid #FF0000');
  expect(html).not.toContain('url(');
});
