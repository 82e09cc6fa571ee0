/*
 * Checks the validation of slide drafts, from parsed JSON to the canonical draft or a list of
 * problems. Valid input is compared after defaults and spelling have been settled. Invalid input
 * is compared as path and message together, including the order of the problems, because one pass
 * reports several of them. The last tests cover the limits on pages, images and reported problems,
 * and the text that is made from a result.
 */
import { expect, test } from 'vitest';
import { formatSlideDraftErrors, parseSlideDraftText, slideDraftFontFamily, validateSlideDraft } from './slideDraft.ts';

const format = 'tarvexbrd.slides.v1';
const ASSET = 'ab'.repeat(32);
const box = { x: 0, y: 0, w: 100, h: 50 };
const stroke = { x1: 0, y1: 0, x2: 10, y2: 10 };

const withElements = (...elements: unknown[]) => ({ format, pages: [{ elements }] });
const draftOf = (input: unknown) => {
  const result = validateSlideDraft(input);
  // Throwing the formatted problems shows the reason when a draft that should be valid is refused.
  if (!result.ok) throw new Error(formatSlideDraftErrors(result));
  return result.draft;
};
const firstElement = (element: unknown) => draftOf(withElements(element)).pages[0]?.elements[0];
const problemsOf = (input: unknown, knownAssetIds?: string[]) => {
  // Without knownAssetIds, image ids aren't compared with a list. An empty list means that no
  // image is known.
  const result = validateSlideDraft(input, { knownAssetIds });
  return result.ok ? [] : result.errors.map(({ path, message }) => `${path} ${message}`);
};

test('a draft with one empty page gets all default values', () => {
  // A blank title counts as missing. The title of a page is made from its position.
  expect(draftOf({ format, title: ' ', pages: [{}] })).toEqual({
    format,
    title: '새 슬라이드',
    pageSetup: 'widescreen',
    pageSize: { width: 1920, height: 1080 },
    background: null,
    master: { documentTitle: false, pageNumber: false },
    pages: [{ title: 'Page 1', elements: [] }],
    assetIds: [],
  });
});

test('elements are returned in canonical form', () => {
  const runs = [
    { text: 'a', bold: true },
    { text: ' b', color: '#abcdef' },
  ];
  // x + w may equal the page width of 1920. The text is joined from the runs, and a null height is
  // kept as null.
  expect(firstElement({ type: 'text', x: 0, y: 0, w: 1920, h: null, runs, font: '맑은 고딕' })).toMatchObject({
    kind: 'text',
    h: null,
    text: 'a b',
    runs: [
      { text: 'a', bold: true },
      { text: ' b', color: '#ABCDEF' },
    ],
    font: 'Malgun Gothic',
    valign: 'top',
    lineHeight: null,
  });
  expect(
    firstElement({
      type: 'table',
      ...box,
      rows: [
        ['a', 12.5],
        [null, ''],
      ],
      font: 'ARIAL',
    }),
  ).toMatchObject({
    rows: [
      ['a', '12.5'],
      ['', ''],
    ],
    header: true,
    font: 'Arial',
  });
  // The fill color alone switches the fill on. Without either, a stroke width of 0 would be
  // refused because nothing would be visible.
  expect(firstElement({ type: 'shape', ...box, strokeWidth: 0, fillColor: '#ffffff' })).toMatchObject({
    fill: true,
    fillColor: '#FFFFFF',
  });
  expect(firstElement({ type: 'line', ...stroke, dash: 'dashDot' })).toMatchObject({ dash: 'dashDot', strokeWidth: 4 });
  const image = { type: 'image', ...box, assetId: ` ${ASSET.toUpperCase()} ` };
  // The id is trimmed and put in lower case, and two uses of one image give a single entry.
  expect(draftOf(withElements(image, image)).assetIds).toEqual([ASSET]);
  expect(slideDraftFontFamily('Georgia')).toBe('Georgia, serif');
  // "toString" is inherited by plain objects, so it must get the default font like an unknown
  // name.
  expect(slideDraftFontFamily('toString')).toBe("'Pretendard', sans-serif");
});

/**
 * Paths count from 0, but the messages count pages and elements from 1.
 */
const at = '$.pages[0].elements[0]';

// Numbers in strings are refused, not converted. A width of 1921 gives only the range error, not a
// second one about the right edge. Problems appear in the order of the checks, not of the fields:
// strokeWidth comes before color in the shape.
test.each<[unknown, string[]]>([
  [{ type: 'text', ...box, x: '10', text: 'a' }, [`${at}.x 1쪽 1번째(글상자): x는 숫자여야 합니다`]],
  [{ type: 'text', ...box, w: 1921, text: 'a' }, [`${at}.w 1쪽 1번째(글상자): w는 1~1920 사이여야 합니다(지금 1921)`]],
  [
    { type: 'text', ...box, x: 1821, text: 'a' },
    [`${at}.w 1쪽 1번째(글상자): 오른쪽 끝(x+w=1921)이 쪽 너비 1920를 넘습니다`],
  ],
  [
    { type: 'text', x: 0, y: 0, w: 1, text: 'a', valign: 'middle' },
    [`${at}.valign 1쪽 1번째(글상자): valign을 쓰려면 글상자 높이(h)가 있어야 합니다`],
  ],
  [
    { type: 'text', ...box, text: 'a', runs: [{ text: 'b' }] },
    [`${at}.runs 1쪽 1번째(글상자): text와 runs는 함께 쓸 수 없습니다(둘 중 하나)`],
  ],
  [
    { type: 'text', ...box, runs: [{ text: 'a' }, 5, { bold: 1 }] },
    [
      `${at}.runs[1] 1쪽 1번째(글상자): 2번째 글 조각은 객체여야 합니다`,
      `${at}.runs[2].text 1쪽 1번째(글상자): 3번째 글 조각에 글(text)이 없습니다`,
      `${at}.runs[2].bold 1쪽 1번째(글상자): bold는 true 또는 false여야 합니다`,
    ],
  ],
  [
    { type: 'table', ...box, rows: [['a', true], ['b']], columnWidths: [1] },
    [
      `${at}.rows[0][1] 1쪽 1번째(표): 1줄 2칸은 글자여야 합니다`,
      `${at}.rows[1] 1쪽 1번째(표): 2번째 줄의 칸 수가 첫 줄(2칸)과 다릅니다`,
      `${at}.columnWidths 1쪽 1번째(표): columnWidths는 칸 수(2)만큼의 양수 배열이어야 합니다`,
    ],
  ],
  [{ type: 'image', ...box, assetId: ASSET }, [`${at}.assetId 1쪽 1번째(그림): 보드에 없는 그림입니다(abababab…)`]],
  [{ type: 'arrow', ...stroke, dash: 'dot' }, [`${at}.dash 1쪽 1번째(화살표): 모르는 항목 "dash"`]],
  [
    { type: 'shape', ...box, color: '#fff', strokeWidth: 0 },
    [
      `${at}.strokeWidth 1쪽 1번째(도형): 테두리가 없으면(strokeWidth 0) 안쪽을 칠해야 합니다(fill 또는 fillColor)`,
      `${at}.color 1쪽 1번째(도형): color는 #RRGGBB 색이어야 합니다`,
    ],
  ],
  [
    { type: 'constructor' },
    [`${at}.type 1쪽 1번째(항목): 모르는 종류 "constructor" — text, table, image, shape, line, arrow 중 하나`],
  ],
  [null, [`${at} 1쪽 1번째(항목): 항목은 객체여야 합니다`]],
])('rejects the element %j with a list of problems', (element, problems) => {
  // The empty list of known images is what makes the well-formed ASSET fail.
  expect(problemsOf(withElements(element), [])).toEqual(problems);
});

test('reports problems of the document and its pages', () => {
  // JSON.parse creates a real property named "__proto__". In an object literal the same key would
  // address the prototype, and there would be no unknown field to report.
  const input = JSON.parse(
    `{"__proto__": 1, "pageSetup": "a4", "background": [], "master": {"pageNumber": true}, "pages": [5, {"elements": {}, "title": 1}]}`,
  );
  expect(problemsOf(input)).toEqual([
    '$.format 문서: format은 "tarvexbrd.slides.v1"이어야 합니다',
    '$.__proto__ 문서: 모르는 항목 "__proto__"',
    '$.pageSetup 문서: pageSetup은 widescreen, a4-landscape, a4-portrait, a3-landscape, a3-portrait, square 중 하나여야 합니다',
    '$.background 문서: background는 객체여야 합니다',
    '$.master.pageNumber 문서: pageNumber는 false, "number", "number-total" 중 하나여야 합니다',
    '$.pages[0] 1쪽: 쪽은 객체여야 합니다',
    '$.pages[1].elements 2쪽: elements는 배열이어야 합니다',
    '$.pages[1].title 2쪽: 제목은 글자여야 합니다',
  ]);
  expect(problemsOf({ format, pages: Array(50).fill({}) })).toEqual([]);
  // Too many pages give one problem, and the null pages aren't reported one by one.
  expect(problemsOf({ format, pages: Array(51).fill(null) })).toEqual(['$.pages 문서: 쪽은 50장까지입니다(지금 51장)']);
  expect(problemsOf([])).toEqual(['$ 문서: 초안은 JSON 객체여야 합니다']);
});

test('limits apply to pages and documents', () => {
  // The index in hexadecimal, padded to 64 digits, gives a different valid id for each image.
  const image = (index: number) => ({ type: 'image', ...box, assetId: index.toString(16).padStart(64, '0') });
  const pageOf = (count: number, from = 0) => ({
    elements: Array.from({ length: count }, (_, index) => image(from + index)),
  });
  expect(problemsOf({ format, pages: [pageOf(65)] })).toEqual([
    '$.pages[0].elements 1쪽: 한 쪽에 그림은 64개까지입니다(지금 65개)',
  ]);
  // 20 pages of 51 images stay below the 64 per page, but make 1020 different images. In the last
  // check the same 51 are used 20 times and count once.
  const pages = Array.from({ length: 20 }, (_, page) => pageOf(51, page * 51));
  expect(problemsOf({ format, pages })).toEqual(['$.pages 문서: 문서 전체의 서로 다른 그림은 1000개까지입니다']);
  expect(problemsOf({ format, pages: Array(20).fill(pageOf(51)) })).toEqual([]);
});

test('reports fifty problems, and whether there are more', () => {
  // Each null gives one problem, so the list is full after 50 of the 60 elements.
  const result = validateSlideDraft(withElements(...Array(60).fill(null)));
  expect(result).toMatchObject({ ok: false, truncated: true, errors: { length: 50 } });
  expect(formatSlideDraftErrors(result).split('\n').at(-1)).toBe('… 오류가 50개를 넘어 나머지는 생략했습니다');
  // Only some text after the dash is required, because the wording of JSON errors depends on the
  // JavaScript engine.
  expect(formatSlideDraftErrors(parseSlideDraftText('{'))).toMatch(/^문서: JSON 문법 오류 — ./);
  // A valid result has no problems to format and gives an empty text.
  expect(formatSlideDraftErrors(parseSlideDraftText(`{"format":"${format}","pages":[{}]}`))).toBe('');
});
