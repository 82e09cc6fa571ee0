import { describe, expect, test } from 'vitest';
import { parseXml } from '../../../../shared/office/xmlElements.ts';
import { THEME } from '../testDecks.ts';
import { readColor } from './colors.ts';
import { readGlow, readReflection, readScene3d, readShadow } from './effects.ts';
import { readFill } from './fills.ts';
import { readLine } from './lines.ts';
import { readPictureAdjustments } from './pictureAdjustments.ts';
import { applyThemeOverride, readTheme } from './theme.ts';
import { resolveThemeFont } from './themeFonts.ts';

const theme = readTheme(parseXml(THEME));
const context = {
  theme,
  mediaRels: new Map([
    ['rId1', 'ppt/media/a.png'],
    ['rId2', 'ppt/media/a.svg'],
  ]),
};
const within = (content: string) => parseXml(`<x>${content}</x>`);

test.each([
  ['<a:srgbClr val="4472c4"/>', '#4472C4'],
  ['<a:srgbClr val="4472C4"><a:lumMod val="75000"/></a:srgbClr>', '#2F5597'],
  ['<a:srgbClr val="FFFFFF"><a:shade val="50000"/></a:srgbClr>', '#BABABA'],
  ['<a:srgbClr val="123456"><a:tint val="0"/></a:srgbClr>', '#FFFFFF'],
  ['<a:srgbClr val="123456"><a:tint val="100000"/></a:srgbClr>', '#123456'],
  ['<a:srgbClr val="123456"><a:alpha val="50000"/></a:srgbClr>', '#12345680'],
  ['<a:srgbClr val="123456"><a:alpha val="100000"/></a:srgbClr>', '#123456'],
  ['<a:srgbClr val="4472C4"><a:satOff val="10000"/><a:satOff val="-10000"/></a:srgbClr>', '#4472C4'],
  ['<a:srgbClr val="4472C4"><a:lumMod val="75%"/></a:srgbClr>', '#2F5597'],
  ['<a:schemeClr val="bg1"/>', '#FFFFFF'],
  ['<a:schemeClr val="accent2"><a:lumMod val="50000"/><a:lumMod val="50000"/></a:schemeClr>', '#421E06'],
  ['<a:sysClr val="windowText" lastClr="010203"/>', '#010203'],
  ['<a:prstClr val="DarkBlue"/>', '#00008B'],
  ['<a:prstClr val="dkBlue"/>', '#00008B'],
  ['<a:schemeClr val="unknown"/>', undefined],
])('reads the color %s', (xml, color) => {
  expect(readColor(within(xml), theme)).toBe(color);
});

test('applies the color map of the slide', () => {
  const mapped = { ...theme, clrMap: new Map([['bg1', 'dk2']]) };
  expect(readColor(within('<a:schemeClr val="bg1"/>'), mapped)).toBe('#44546A');
});

test('merges the theme override of a chart into the theme', () => {
  const own =
    '<a:themeOverride><a:clrScheme><a:accent1><a:srgbClr val="FF0000"/></a:accent1></a:clrScheme></a:themeOverride>';
  const changed = applyThemeOverride(theme, parseXml(own));
  expect([changed.colors.get('accent1'), changed.colors.get('accent2'), changed.minorFont]).toEqual([
    ...['#FF0000', '#ED7D31', 'Body'],
  ]);
  expect(applyThemeOverride(theme, parseXml('<c:other/>'))).toBe(theme);
});

test.each([
  ['+mj-ea', 'ko', 'Korean Heading'],
  ['+mj-ea', 'ja', 'Heading'],
  ['+mn-ea', 'han', 'Korean Body'],
  ['+mn-lt', undefined, 'Body'],
  ['Arial', 'ko', 'Arial'],
] as const)('the font %s for %s is %s', (face, script, font) => {
  expect(resolveThemeFont(face, theme, script)).toBe(font);
});

describe('fills', () => {
  const stops =
    '<a:gsLst><a:gs pos="0"><a:srgbClr val="FF0000"/></a:gs><a:gs pos="50%"><a:srgbClr val="00FF00"/></a:gs></a:gsLst>';
  const colors = [
    { pos: 0, color: '#FF0000' },
    { pos: 0.5, color: '#00FF00' },
  ];
  test.each([
    ['<a:noFill/>', { type: 'none' }],
    [`<a:gradFill>${stops}</a:gradFill>`, { type: 'gradient', stops: colors, angle: 5_400_000 }],
    [
      `<a:gradFill>${stops}<a:path path="circle"><a:fillToRect l="50%" t="50000"/></a:path></a:gradFill>`,
      { type: 'gradient', stops: colors, path: 'circle', fillTo: { l: 0.5, t: 0.5, r: 0, b: 0 } },
    ],
    ['<a:gradFill><a:gsLst><a:gs pos="0"><a:hslClr/></a:gs></a:gsLst></a:gradFill><a:pattFill/>', undefined],
    ['<a:pattFill/>', { type: 'pattern', fg: '#000000', bg: '#FFFFFF', preset: 'pct50' }],
    [
      '<a:blipFill><a:blip r:embed="rId1"><a:alphaModFix amt="40000"/></a:blip><a:tile tx="5"/></a:blipFill>',
      { type: 'image', mediaRef: 'ppt/media/a.png', mode: 'tile', alpha: 0.4 },
    ],
    [
      '<a:blipFill><a:blip r:embed="rId1"><a:extLst><a:ext><asvg:svgBlip r:embed="rId2"/></a:ext></a:extLst></a:blip></a:blipFill>',
      { type: 'image', mediaRef: 'ppt/media/a.svg', mode: 'stretch' },
    ],
  ])('%s', (xml, fill) => {
    const read = readFill(within(xml), context);
    if (fill) expect(read).toMatchObject(fill);
    else expect(read).toBeUndefined();
  });
});

test('takes missing line properties from the inherited line', () => {
  const line = (content: string) => within(`<a:ln w="25400">${content}</a:ln>`);
  const solid =
    '<a:solidFill><a:schemeClr val="tx1"/></a:solidFill><a:prstDash val="dash"/><a:tailEnd type="arrow" w="lg"/>';
  expect(readLine(line(solid), context)).toMatchObject({
    fill: { type: 'solid', color: '#000000' },
    width: 25_400,
    dash: 'dash',
    tailEnd: { type: 'arrow', w: 'lg' },
  });
  expect(readLine(line('<a:noFill/>'), context)).toBeNull();
  expect(readLine(line(''), context)).toBeUndefined();
  const inherited = { fill: { type: 'solid', color: '#112233' }, width: 1, dash: 'dot' } as const;
  expect(readLine(line(''), context, inherited)).toEqual({ ...inherited, width: 25_400 });
});

test('reads effects, but skips those with an unknown color', () => {
  const effects = (content: string) => within(`<a:effectLst>${content}</a:effectLst>`);
  const shadow =
    '<a:outerShdw blurRad="50800" dist="38100" dir="2700000"><a:srgbClr val="000000"><a:alpha val="40000"/></a:srgbClr></a:outerShdw>';
  expect(readShadow(effects(shadow), context)).toMatchObject({ color: '#00000066', dist: 38_100, dirDeg: 45 });
  expect(readShadow(effects('<a:outerShdw><a:hslClr/></a:outerShdw>'), context)).toBeUndefined();
  expect(readGlow(effects('<a:glow rad="63500"><a:prstClr val="red"/></a:glow>'), context)).toEqual({
    color: '#FF0000',
    radius: 63_500,
  });
  expect(readReflection(effects('<a:reflection stA="50000" endPos="30000"/>'))).toMatchObject({
    startA: 0.5,
    endPos: 0.3,
  });
  const scene = '<a:scene3d><a:camera prst="isometricTopUp"/></a:scene3d><a:sp3d><a:bevelT/></a:sp3d>';
  expect(readScene3d(within(scene), context)?.bevelTop).toEqual({ wEmu: 76_200, hEmu: 76_200, preset: 'circle' });
  expect(readScene3d(within('<a:sp3d><a:bevelT/></a:sp3d>'), context)).toBeUndefined();
});

test.each([
  ['<a:duotone><a:schemeClr val="accent4"/><a:srgbClr val="000000"/></a:duotone>', { duotone: ['#000000', '#FFC000'] }],
  ['<a:duotone><a:srgbClr val="FFFFFF"/><a:srgbClr val="000000"/></a:duotone>', { duotone: ['#FFFFFF', '#000000'] }],
  ['<a:grayscl/>', { duotone: ['#000000', '#FFFFFF'] }],
  ['<a:lum bright="20000" contrast="-200000"/>', { lum: { bright: 0.2, contrast: -1 } }],
  ['<a:biLevel thresh="75000"/>', { biLevel: { thresh: 0.75 } }],
])('reads picture adjustments: %s', (xml, adjustments) => {
  expect(readPictureAdjustments(within(xml), context)).toEqual(expect.objectContaining(adjustments));
});
