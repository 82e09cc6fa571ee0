import { expect, test } from 'vitest';
import { createPageCoordinateFrame } from '../../../../shared/drawing/pageSetup.ts';
import { composePageOverlay, pageTextsOf, unboundText, unlockedOverlay } from './overlay.ts';

const frame = createPageCoordinateFrame({ width: 1000, height: 500 });
const texts = { documentTitle: '평면도', pageTitle: '거실', pageNumber: 2, pageCount: 5 };
const bound = (binding: string, more = {}) => ({ type: 'i-text', text: binding, sornMasterBinding: binding, ...more });

test('shows the locked objects of the master page above those of the page, scaled to the size of the page', () => {
  const master = {
    background: { left: 0, top: 0, width: 2000, height: 500 },
    objects: [{ type: 'rect', left: 400, top: 100, scaleX: 1, scaleY: 1 }],
  };
  const own = { background: frame, objects: [{ type: 'path', left: 7 }] };
  const shown = composePageOverlay({ overlayJson: own, chromeOverrides: {}, texts }, master, frame);
  expect(shown.own).toEqual(own.objects);
  expect(shown.master).toMatchObject([
    { left: 200, top: 100, scaleX: 0.5, scaleY: 1, sornMasterObject: true, evented: false },
  ]);
});

test.each([
  ['document-title', {}, {}, '평면도', true],
  ['page-title', {}, { titleEnabled: false }, '거실', false],
  ['page-number', { sornMasterPageNumberFormat: 'number-total' }, {}, '2 / 5', true],
  ['page-total', {}, { pageNumberEnabled: false }, '5', false],
  ['page-number', { visible: false }, {}, '2', false],
])('the master text %s %j with the page settings %j shows %s', (binding, more, chromeOverrides, text, visible) => {
  const master = { objects: [bound(binding, more)] };
  const shown = composePageOverlay({ overlayJson: null, chromeOverrides, texts }, master, frame);
  expect(shown.master).toMatchObject([{ text, visible }]);
});

test('numbers the pages as in a PDF, which has no hidden pages unless there are no others', () => {
  const numbersOf = (...hidden: boolean[]) => {
    const pages = hidden.map((isHidden, index) => ({
      id: `${index}`,
      title: '',
      ...(isHidden && { hidden: true as const }),
    }));
    return pages.map(({ id }) => {
      const { pageNumber, pageCount } = pageTextsOf({ title: '', pages }, { id, chromeOverrides: {} });
      return `${pageNumber}/${pageCount}`;
    });
  };
  expect(numbersOf(false, true, false)).toEqual(['1/2', '2/3', '2/2']);
  expect(numbersOf(true, true)).toEqual(['1/2', '2/2']);
});

test('stores an edited master page without the titles of the page that was open', () => {
  const master = { objects: [bound('page-title', { sornLocked: true, selectable: false })] };
  const [edited] = unlockedOverlay(master, frame, texts);
  expect(edited).toEqual({ type: 'i-text', text: '거실', sornMasterBinding: 'page-title' });
  expect(unboundText(edited ?? {}).text).toBe('page-title');
});
