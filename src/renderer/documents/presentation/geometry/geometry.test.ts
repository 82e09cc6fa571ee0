import { expect, test } from 'vitest';
import { parseXml } from '../../../../shared/office/xmlElements.ts';
import { pathBounds } from '../editable/pathBounds.ts';
import { readCustomGeometry } from './customGeometry.ts';
import { evaluateGuides } from './guides.ts';
import { presetGeometry } from './presetGeometry.ts';
import { PRESET_SHAPE_TYPES } from './presetShapeTypes.ts';

test.each([
  ['*/ 6 4 3', 8],
  ['*/ 6 4 0', 0],
  ['+/ 6 4 0', 0],
  ['+- w 20 h', 70],
  ['?: -1 2 3', 3],
  ['pin 0 150 100', 100],
  ['pin 0 -5 100', 0],
  ['mod 3 4 0', 5],
  ['sqrt -9', 0],
  ['at2 1 1', 2_700_000],
  ['cos 100 cd4', 0],
  ['sat2 10 0 5', 10],
  ['val later', 0],
  ['unknown 5', 0],
  ['', 0],
])('the formula "%s" gives %d', (fmla, value) => {
  const guides = [
    { name: 'x', fmla },
    { name: 'later', fmla: 'val 7' },
  ];
  expect(evaluateGuides(guides, 100, 50).get('x')).toBeCloseTo(value, 6);
});

const custom = (paths: string, { guides = '', size = { cx: 200, cy: 100 } } = {}) =>
  readCustomGeometry(
    parseXml(`<a:custGeom><a:gdLst>${guides}</a:gdLst><a:pathLst>${paths}</a:pathLst></a:custGeom>`),
    size,
  );
const point = (x: number | string, y: number | string) => `<a:pt x="${x}" y="${y}"/>`;
const triangle = `<a:moveTo>${point(0, 0)}</a:moveTo><a:lnTo>${point('half', 50)}${point(9, 9)}</a:lnTo><a:close/>`;

test('converts custom shapes to path data relative to the shape', () => {
  const guides = '<a:gd name="half" fmla="*/ w 1 2"/>';
  expect(custom(`<a:path>${triangle}</a:path>`, { guides })).toEqual({ path: 'M 0 0 L 0.5 0.5 Z' });
  const parts = [
    `<a:path w="400" h="50" stroke="0">${triangle}</a:path>`,
    `<a:path fill="none">${triangle}</a:path>`,
    `<a:path fill="none" stroke="false">${triangle}</a:path>`,
    `<a:path><a:moveTo/><a:lnTo/></a:path>`,
  ];
  expect(custom(parts.join(''), { guides })).toEqual({ fillPath: 'M 0 0 L 0.25 1 Z', strokePath: 'M 0 0 L 0.5 0.5 Z' });
  const flat = `<a:path><a:moveTo>${point(10, 0)}</a:moveTo><a:lnTo>${point(40, 20)}</a:lnTo></a:path>`;
  expect(custom(flat, { size: { cx: 0, cy: 0 } })).toEqual({ path: 'M 0.25 0 L 1 1' });
});

test('converts a full circle to four closed curves', () => {
  const arc = '<a:arcTo wR="100" hR="50" stAng="0" swAng="21600000"/><a:arcTo wR="9" hR="9" stAng="0" swAng="0"/>';
  const numbers = custom(`<a:path><a:moveTo>${point(200, 50)}</a:moveTo>${arc}</a:path>`)?.path?.split(' ') ?? [];
  expect(numbers.filter((token) => token === 'C')).toHaveLength(4);
  expect(numbers.slice(-2).map(Number)).toEqual([1, 0.5]);
});

test('every preset shape has a path near its box', () => {
  for (const name of PRESET_SHAPE_TYPES) {
    const geometry = presetGeometry(name, { w: 200, h: 100 });
    const bounds = pathBounds(geometry?.paths.flatMap(({ commands }) => commands) ?? []);
    expect(bounds.w + bounds.h, name).toBeGreaterThan(0);
    for (const place of [bounds.x, bounds.y, bounds.x + bounds.w, bounds.y + bounds.h]) {
      expect(Math.abs(place), name).toBeLessThan(400);
    }
  }
  expect(presetGeometry('nothing', { w: 1, h: 1 })).toBeUndefined();
});

test('applies adjust values and computes the text area of preset shapes', () => {
  const rounded = presetGeometry('roundRect', { w: 200, h: 100 }, { adj: 50_000 });
  expect(rounded?.paths[0]?.commands[0]).toEqual({ op: 'M', points: [{ x: 0, y: 50 }] });
  expect(rounded?.textRect.l).toBeCloseTo(14.64, 1);
  const { textRect } = presetGeometry('triangle', { w: 200, h: 100 }) ?? {};
  expect(textRect).toEqual({ l: 50, t: 50, r: 150, b: 100 });
});
