/*
 * Checks that page content keeps only allowed images and blocks, and that cleaning it is stable.
 * Hand-written blocks go through `sanitizePageContent`, and the results are compared by value, by
 * removal count and in places by object identity. Other cases cover the parsing of asset URLs, the
 * listing of image ids, the opening of an editor and nesting that would overflow the stack. The
 * last test feeds random block trees through the sanitizer twice, which covers combinations of
 * types and props that the table of cases lacks.
 */
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { parsePageAssetUrl, toPageAssetUrl } from './pageBlocks.ts';
import { normalizeInitialPageContent, sanitizePageContent, stringifyPageContent } from './pageContentSanitizer.ts';
import { extractPageImageAssetIds } from './pageImages.ts';

const URL = 'tarvexbrd-asset:a1';
const text = { type: 'text', text: 'a', styles: {} };
const picture = (url: unknown) => ({ type: 'inlineImage', props: { url } });
/**
 * Sanitizes a single block and gives null in its place if it was removed. Only the first resulting
 * block is returned, so this doesn't suit links with text below them, which become several blocks.
 */
const clean = (block: object) => {
  const { blocks, removedCount } = sanitizePageContent([block]);
  return [blocks[0] ?? null, removedCount];
};

test('parses asset URLs', () => {
  // Spaces are trimmed around the URL and again after the scheme. The scheme is case-sensitive,
  // and an id needs at least one character and can't contain a slash.
  expect(
    [' tarvexbrd-asset: a-1.B_ ', 'Tarvexbrd-asset:a', 'tarvexbrd-asset:', 'tarvexbrd-asset:a/b', 5].map(
      parsePageAssetUrl,
    ),
  ).toEqual(['a-1.B_', null, null, null, null]);
  expect(toPageAssetUrl(' a1 ')).toBe(URL);
  expect(toPageAssetUrl('a b')).toBeNull();
});

// Each case has a name, a block, the expected block or null, and the removal count. In the table
// case, row 1 reaches down to row 2000, row 2 too, and so on, so the last row has 2000 columns.
// That makes 2000 * 2000 = 4,000,000 places, above the limit of 1,000,000. An external image
// counts once although it has a child, and an inline image with an empty URL disappears without
// being counted.
test.each<[string, object, object | null, number]>([
  [
    'an image',
    { type: 'image', props: { url: ` ${URL} `, src: 'x', href: 'y', caption: 'c' } },
    { type: 'image', props: { url: URL, caption: 'c' }, children: [] },
    0,
  ],
  [
    'an external image',
    { type: 'image', props: { url: 'https://a.example/b.png' }, children: [{ type: 'video' }] },
    null,
    1,
  ],
  ['an image without a URL', { type: 'image', props: { url: '' } }, null, 1],
  ['a link', { type: 'paragraph', props: { href: 'x' } }, null, 1],
  [
    'an empty link',
    { type: 'paragraph', props: { href: ' ' } },
    { type: 'paragraph', props: { href: ' ' }, children: [] },
    0,
  ],
  ['a video', { type: 'video' }, null, 1],
  [
    'a table whose merged cells cover more than any editor can show',
    {
      type: 'table',
      content: { rows: Array(2000).fill({ cells: [{ content: [text], props: { colspan: 1, rowspan: 2000 } }] }) },
    },
    null,
    1,
  ],
  [
    'a callout',
    { type: 'callout', props: { tone: 'danger', src: 'x' } },
    { type: 'callout', props: { tone: 'info' }, children: [] },
    0,
  ],
  [
    'an estimate',
    { type: 'estimate', props: { url: 'x', data: ' ' } },
    { type: 'estimate', props: { design: 'green', data: '' }, children: [] },
    0,
  ],
  [
    'a link to a document',
    {
      type: 'officeFileLink',
      props: { fileId: `office_${'a'.repeat(24)}`, name: ' n ', kind: 'docx', url: 'x' },
      content: [],
      children: [{ type: 'file' }],
    },
    { type: 'officeFileLink', props: { fileId: `office_${'a'.repeat(24)}`, name: 'n', kind: 'hwpx' }, children: [] },
    1,
  ],
  [
    'a document link without a document',
    { type: 'officeFileLink', props: { fileId: `office_${'a'.repeat(23)}` } },
    null,
    1,
  ],
  [
    'spacing',
    { type: 'heading', props: { spacing: 'l1.5 a6' } },
    { type: 'heading', props: { spacing: 'a6' }, children: [] },
    0,
  ],
  [
    'spacing of a table',
    { type: 'table', props: { spacing: 'l1.5' } },
    { type: 'table', props: { spacing: 'l1.5' }, children: [] },
    0,
  ],
  [
    'cell formats',
    { type: 'table', props: { cellFormat: '[["m1.5","-"]]' } },
    { type: 'table', props: { cellFormat: '[["m"]]' }, children: [] },
    0,
  ],
  [
    'inline images',
    { type: 'paragraph', content: [text, picture(''), picture('https://a.example'), picture(`${URL} `), null] },
    { type: 'paragraph', content: [text, picture(URL), null], children: [] },
    1,
  ],
  [
    'inline images in both forms of table cells',
    {
      type: 'table',
      content: {
        type: 'tableContent',
        headerRows: 1,
        rows: [{ cells: [[picture('x'), text], { type: 'tableCell', content: [picture('x')] }] }, 5],
      },
    },
    {
      type: 'table',
      content: {
        type: 'tableContent',
        headerRows: 1,
        rows: [{ cells: [[text], { type: 'tableCell', content: [] }] }, 5],
      },
      children: [],
    },
    2,
  ],
])('%s', (_case, block, kept, removed) => {
  // The expected blocks have `children: []` even where the input has none, because the sanitizer
  // sets this field on each block it keeps.
  expect(clean(block)).toEqual([kept, removed]);
});

test('keeps text that is indented below a link to a document', () => {
  const link = { type: 'officeFileLink', props: { fileId: `office_${'a'.repeat(24)}`, name: 'n', kind: 'hwpx' } };
  const line = (words: string) => ({ type: 'paragraph', content: [{ ...text, text: words }], children: [] });
  const inner = { ...link, children: [line('b')] };
  // The inner link is flattened first, while the children of the outer one are sanitized. The
  // outer link then moves an already flat list below itself, which keeps the document order.
  const { blocks } = sanitizePageContent([{ ...link, children: [line('a'), inner] }, line('c')]);
  const bare = { ...link, children: [] };
  expect(blocks).toEqual([bare, line('a'), bare, line('b'), line('c')]);
});

test('returns the same object if nothing has to be changed', () => {
  const blocks = [
    {
      type: 'paragraph',
      props: { spacing: 'a6' },
      content: [text, picture(URL)],
      children: [{ type: 'divider', children: [] }],
    },
    { type: 'callout', props: { tone: 'tip' }, children: [] },
  ];
  // `toBe` compares identity, so a single needless copy at any level fails. The divider needs its
  // empty `children` here, since adding them would create a new object.
  expect(sanitizePageContent(blocks).blocks).toBe(blocks);
});

test('lists each image once, in document order', () => {
  const image = (id: string) => ({ type: 'image', props: { url: `tarvexbrd-asset:${id}` } });
  const inline = (id: string) => picture(`tarvexbrd-asset:${id}`);
  const cells = [[inline('c')], { content: [inline('d')] }];
  // The paragraph has a `url` prop, but its id "a1" is not expected, because a paragraph is not an
  // image. The second "a" checks for duplicates, and the null row must be tolerated.
  const blocks = [
    { type: 'paragraph', props: { url: URL }, content: [inline('a')], children: [image('b'), image('a')] },
    { type: 'table', content: { rows: [{ cells }, null] } },
    image('e'),
  ];
  expect(extractPageImageAssetIds(blocks)).toEqual(['a', 'b', 'c', 'd', 'e']);
  expect(extractPageImageAssetIds(null)).toEqual([]);
});

// An empty list is valid but gives undefined, so that the editor starts with its own empty
// document. Content that is given but isn't a list is invalid.
test.each<[unknown, { blocks: unknown; invalid: boolean }]>([
  ['{', { blocks: undefined, invalid: true }],
  ['{}', { blocks: undefined, invalid: true }],
  [5, { blocks: undefined, invalid: true }],
  [null, { blocks: undefined, invalid: false }],
  ['[]', { blocks: undefined, invalid: false }],
  ['[{"type":"divider"}]', { blocks: [{ type: 'divider', children: [] }], invalid: false }],
])('a page editor is opened with %j', (content, expected) => {
  expect(normalizeInitialPageContent(content)).toMatchObject(expected);
});

test('handles extremely nested content', () => {
  const nested = (levels: number) => {
    let block: object = { type: 'paragraph' };
    // A loop builds the tree from the inside out, since recursion would itself overflow at 100,000
    // levels.
    for (let level = 0; level < levels; level += 1) block = { type: 'paragraph', children: [block] };
    return [block, { type: 'divider' }];
  };
  const levelsOf = (text: string) => text.split('"paragraph"').length - 1;
  // 300 wrappers and the innermost paragraph make 301, all within the limit of 500 levels.
  expect(levelsOf(stringifyPageContent(sanitizePageContent(nested(300)).blocks))).toBe(301);
  const { blocks, removedCount } = sanitizePageContent(nested(100_000));
  // The block at depth 500 is removed with everything in it and counts once. Its ancestors and the
  // divider remain.
  expect([blocks.length, removedCount]).toEqual([2, 1]);
  // `JSON.stringify` can't handle this depth, so the fallback must give the sanitized blocks.
  expect(stringifyPageContent(nested(100_000))).toBe(JSON.stringify(blocks));
  expect(extractPageImageAssetIds(nested(100_000))).toEqual([]);
  const bottomless = JSON.parse(`${'['.repeat(100_000)}${']'.repeat(100_000)}`);
  // Depth outside of `children` has its own limit of 64. The whole paragraph is removed, because
  // its content can't be cut at some level.
  expect(clean({ type: 'paragraph', content: bottomless })).toEqual([null, 1]);
});

test('sanitizing twice gives the same result', async () => {
  const value = fc.oneof(
    fc.constantFrom('', ' x ', 'l1.5 b6 b7', '[["m1.5",5]]', ` ${URL}`, null, 5, '{"items":[{"q":"1.5.","p":-0.5}]}'),
    fc.string({ unit: 'binary' }),
  );
  const keys = ['url', 'src', 'href', 'spacing', 'cellFormat', 'tone', 'design', 'data', '__proto__'];
  const props = fc.dictionary(fc.constantFrom(...keys), value);
  const type = fc.constantFrom(
    'paragraph',
    'table',
    'image',
    'callout',
    'estimate',
    'officeFileLink',
    'inlineImage',
    'x',
  );
  const item = fc.record({ type, props });
  const few = <Value>(value: fc.Arbitrary<Value>) => fc.array(value, { maxLength: 3 });
  // Type, props and content are chosen independently, so an image can have table rows, for
  // example. Only the type is required, and `children` refers back to `blocks` for nesting.
  const { blocks } = fc.letrec((tie) => ({
    blocks: few(tie('block')),
    block: fc.record(
      {
        type,
        props,
        content: fc.oneof(few(item), fc.record({ rows: few(fc.record({ cells: few(few(item)) })) })),
        children: tie('blocks'),
      },
      { requiredKeys: ['type'] },
    ),
  }));
  const settles = (given: unknown) => {
    // The round trip through JSON gives plain objects like those of a stored page, in which
    // "__proto__" is an ordinary key.
    const first = sanitizePageContent(JSON.parse(JSON.stringify(given))).blocks;
    expect(sanitizePageContent(first)).toEqual({ blocks: first, removedCount: 0 });
    // Equal values aren't enough: the second run must return the very same list, so canonical
    // content is never rebuilt.
    expect(sanitizePageContent(first).blocks).toBe(first);
  };
  await fc.assert(fc.property(blocks, settles), { numRuns: 500 });
});
