/*
 * Checks how loose page values, from texts and dates to page sizes and viewports, are turned into
 * bounded ones. Unusable input is mostly replaced by a default or a given fallback, so the cases
 * compare results. cleanText and resolvePageSetupPreset can also refuse a value, and then the
 * error code is matched. The tests share no state.
 */
import { expect, test } from 'vitest';
import { cleanText, normalizeIso, normalizePositiveInteger, withoutDataMarkers } from './drawingValues.ts';
import { DEFAULT_PAGE_CHROME, normalizeChromeOverrides, normalizePageChrome } from './pageChrome.ts';
import { inferPagePreset, normalizePageSetup, paperMmPerPx, resolvePageSetupPreset } from './pageSetup.ts';
import { normalizePageMeasure, normalizeViewport } from './pageView.ts';

test.each([
  ['white space', '  two\t\n words ', 'two words'],
  ['an empty text', ' \n', 'fallback'],
  ['null', null, 'fallback'],
  ['a number', 12.5, '12.5'],
  ['a space at the end after shortening', 'abcdefghi jk', 'abcdefghi'],
  ['an emoji at the maximum length', 'abcdefghi🙂', 'abcdefghi'],
  ['an object that cannot be converted to a string', { toString: 1 }, 'fallback'],
])('text: %s', (_case, value, text) => {
  // With a maximum of 10, the cut after "abcdefghi " leaves a space that is removed. The emoji
  // takes two UTF-16 units, 9 + 2 = 11, and is dropped whole rather than split.
  expect(cleanText(value, 'fallback', 10)).toBe(text);
});

test.each(['see BLOB:x', 'a base64 title', 'Data:'])('the text "%s" is refused', (value) => {
  expect(() => cleanText(value)).toThrow('drawing_document_text_unsafe');
  expect(() => cleanText(withoutDataMarkers(value))).not.toThrow();
});

test('rejects the text "%s"', () => {
  // 0.4 gives the fallback 7, not 1, while 1e300 is positive and is only capped.
  const sizes = ['20.5', 0.4, -3, 1e300, 'wide', null].map((value) => normalizePositiveInteger(value, 7));
  expect(sizes).toEqual([21, 7, 7, 16384, 7, 7]);
  expect(normalizeIso('2026-02-03T04:05:06+09:00', null)).toBe('2026-02-02T19:05:06.000Z');
  // 1e300 is a finite number, but lies outside the range of a Date.
  expect([null, 'soon', {}, 1e300].map((value) => normalizeIso(value, 'then'))).toEqual(Array(4).fill('then'));
});

test.each([
  [undefined, 'a4-landscape', 1684, 1190],
  [{ preset: 'WIDESCREEN' }, 'widescreen', 1920, 1080],
  [{ preset: 'legacy', width: 1000, height: 700 }, 'legacy', 1000, 700],
  [{ preset: '__proto__' }, 'a4-landscape', 1684, 1190],
  [{ width: 2400, height: 1697 }, 'a3-landscape', 2400, 1697],
  [{ width: 3368, height: 2381 }, 'a4-landscape', 3368, 2381],
  [{ width: 1684.4, height: 1190.5 }, 'a4-landscape', 1684, 1191],
  [{ width: 20000, height: 14142 }, 'legacy', 16384, 14142],
  [{ width: '1200', height: '1200' }, 'square', 1200, 1200],
])('page setup %j is %s, %i by %i', (value, preset, width, height) => {
  // Names follow the limited size: 20000 by 14142 has A-series proportions, but 16384 by 14142
  // doesn't, hence "legacy".
  expect(normalizePageSetup(value)).toEqual({ preset, width, height });
});

test('a requested page size must be a known preset', () => {
  expect(resolvePageSetupPreset({ preset: 'A3-Portrait' })).toEqual({
    preset: 'a3-portrait',
    width: 1684,
    height: 2382,
  });
  expect(inferPagePreset(1684, 2382)).toBe('a3-portrait');
  // "legacy" has no size of its own, so it can't be requested. "constructor" is inherited by plain
  // objects and must not count as a preset.
  for (const wanted of ['legacy', 'constructor', {}, null]) {
    expect(() => resolvePageSetupPreset(wanted)).toThrow('drawing_document_page_setup_invalid');
  }
});

test('an A4 page of an imported presentation is as large as other A4 pages on paper', () => {
  const imported = normalizePageSetup({ width: 1920, height: 1358 });
  expect(imported.preset).toBe('a4-landscape');
  // The scale is 297 / 1920, about 0.155 mm per unit. A null scale would become 0 and fail here.
  expect((paperMmPerPx(imported) ?? 0) * imported.width).toBeCloseTo(297);
  expect(paperMmPerPx(normalizePageSetup({ preset: 'widescreen' }))).toBeNull();
});

test('title and page number: ranges, fallbacks and switches', () => {
  const fallback = normalizePageChrome({ title: { marginX: 60, color: '#101010', enabled: false } });
  const title = { fontSize: 200, fontWeight: '700', color: 'red', marginX: 0, marginY: -10, source: 'page' };
  // Sizes out of range are clamped, but a bad color or margin comes from the fallback. The missing
  // title switch becomes true although the fallback has false.
  const chrome = normalizePageChrome({ title, pageNumber: { enabled: false, fontSize: 4, fontWeight: 650 } }, fallback);
  expect(chrome.title).toMatchObject({ enabled: true, source: 'page', fontSize: 160, fontWeight: 700 });
  expect(chrome.title).toMatchObject({ color: '#101010', marginX: 60, marginY: DEFAULT_PAGE_CHROME.title.marginY });
  expect(chrome.pageNumber).toMatchObject({ enabled: false, fontSize: 8, fontWeight: 400, format: 'number' });
  // 0 isn't a boolean and is dropped, whereas an empty title is a real override.
  expect(normalizeChromeOverrides({ titleEnabled: 0, pageNumberEnabled: false, title: '' })).toEqual({
    pageNumberEnabled: false,
    title: '',
  });
});

test('viewports and scales', () => {
  expect([0, 0.01, 64].map((zoom) => normalizeViewport({ zoom, panX: 'left' }))).toEqual([
    { zoom: 1, panX: 0, panY: 0 },
    { zoom: 0.05, panX: 0, panY: 0 },
    { zoom: 32, panX: 0, panY: 0 },
  ]);
  // Without a valid scale, the calibration date is dropped too, even if it is readable.
  expect(normalizePageMeasure({ mmPerPx: 0, unit: 'm', calibratedAt: '2026-01-01' })).toEqual({
    mmPerPx: null,
    unit: 'm',
    calibratedAt: null,
  });
  expect(normalizePageMeasure({ mmPerPx: 2, unit: 'cm', calibratedAt: '?' })).toEqual({
    mmPerPx: 2,
    unit: 'mm',
    calibratedAt: null,
  });
});
