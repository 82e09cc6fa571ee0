// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, test } from 'vitest';
import { type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { correctCopied } from './copiedContent.ts';

const CELLS = '<table><tbody><tr><td><p>Oak</p></td><td><p>12,500</p></td></tr></tbody></table>';
const LINES = 'border:1px solid #bfbfbf';
const withLines = (html: string) =>
  html.replace('<table', '<table style="border-collapse: collapse;"').replaceAll('<td', `<td style="${LINES}"`);
const LIST =
  '<ul><li><p>Floor</p><ul><li data-nesting-level="1"><p>Oak</p></li></ul></li></ul><ol start="3"><li><p>Wall</p></li></ol>';
const CHECKS =
  '<ul><li><input type="checkbox" checked=""><p>Oak</p></li><li><input type="checkbox"><p>Pine</p></li></ul>';
const SEAL = '<span data-inline-content-type="inlineImage"><span><img alt="seal.png"></span></span>';

test.each([
  ['cells', CELLS, withLines(CELLS), 'Oak\t12,500'],
  ['cells and the empty last paragraph', `${CELLS}<p>\ufffc</p>`, withLines(CELLS), 'Oak\t12,500'],
  [
    'an article number',
    '<table><tr><td style="color:red"><p>00123</p></td><td>12</td></tr></table>',
    `<table style="border-collapse: collapse;"><tbody><tr><td style="color:red;${LINES};mso-number-format:'\\@'"><p>00123</p></td><td style="${LINES}">12</td></tr></tbody></table>`,
    '00123\t12',
  ],
  ['cells and text', `${CELLS}<p>Total</p>`, withLines(`${CELLS}<p>Total</p>`), 'Oak\t12,500\nTotal'],
  ['text with an empty line', '<p>Oak</p><p>\ufffc</p><p>Pine</p>', '<p>Oak</p><p><br></p><p>Pine</p>', 'Oak\n\nPine'],
  ['formatted text', '<h1>Oak</h1><p><strong>600</strong>*1200<br>mm</p>', null, 'Oak\n600*1200\nmm'],
  ['a quote and text', '<blockquote>Oak</blockquote><p>Pine</p>', null, 'Oak\nPine'],
  ['lists', LIST, LIST, '• Floor\n  • Oak\n3. Wall'],
  ['a checklist', CHECKS, CHECKS, '☑ Oak\n☐ Pine'],
  ['labels and values', '<dl><div><dt>Date</dt><dd>2026</dd></div></dl>', null, 'Date\t2026'],
  ['a part of a line', '600 <em>mm</em>', null, '600 mm'],
  ['a line with a seal', `<p>Mina Kim${SEAL}, Oak Ltd.</p>`, null, 'Mina Kim, Oak Ltd.'],
  ['the seal of an estimate', '<p>Oak Ltd.</p><span><img alt="Seal" data-seal="true"></span>', null, 'Oak Ltd.'],
  [
    'cells with photos',
    `<table><tbody><tr><td><p>${SEAL}</p></td><td><p>Oak</p></td></tr></tbody></table>`,
    withLines(`<table><tbody><tr><td><p>${SEAL}</p></td><td><p>Oak</p></td></tr></tbody></table>`),
    '\tOak',
  ],
  ['a photo and text', '<img alt="oak.jpg"><p>Oak</p>', null, 'oak.jpg\nOak'],
])('copies %s for other programs', (_case, copied, html, text) => {
  expect(correctCopied(copied)).toEqual({ html: html ?? copied, text });
});

test('copies the looks of cells for other programs', () => {
  const cells = [
    '<th>Oak</th>',
    '<td data-background-color="red" data-text-color="blue"></td>',
    '<td data-background-color="#1f3864" data-text-alignment="center"></td>',
  ];
  const table = `<table><tr>${cells.join('')}</tr></table>`;
  const estimate = '<div class="page-estimate"><table><tr><td data-column="a">500</td></tr></table></div>';
  const own = `<div data-content-type="estimate"></div><div data-content-type="table" cellborders='[[null,"tn--"]]'>${table}</div>`;
  const { html } = correctCopied(estimate + table, own);
  expect([...html.matchAll(/<t[dh][^>]* style="([^"]*)"/g)].map(([, style]) => style)).toEqual([
    `${LINES};text-align:right`,
    `${LINES};text-align:left;background-color:#ebeced`,
    `${LINES};border-top:2px solid #262626;border-right:none;border-bottom:1px solid #bfbfbf;border-left:1px solid #bfbfbf;background-color:#fbe4e4;color:#0b6e99`,
    `${LINES};text-align:center;background-color:#1f3864;color:#ffffff`,
  ]);
});

const PARENTS = ['numberedListItem', 'bulletListItem', 'checkListItem', 'toggleListItem', 'paragraph', 'quote'];
const CHILDREN = [...PARENTS, 'heading', 'table'];

test.each([...PARENTS.map((type) => ({ type })), { type: 'heading', props: { isToggleable: true } }])(
  'copies the blocks in $type in their order',
  (parent) => {
    const editor = BlockNoteEditor.create({ schema: pageSchema });
    const cells = (text: string) => ({ type: 'tableContent', rows: [{ cells: [text] }] });
    for (const first of CHILDREN.keys()) {
      const types = [...CHILDREN.slice(first), ...CHILDREN.slice(0, first)];
      const children = types.map((type, index) => {
        if (type === 'table') return { type, content: cells(`${index}a`) };
        return { type, content: `${index}a`, children: [{ type: 'bulletListItem', content: `${index}b` }] };
      });
      const blocks = [
        { ...parent, children },
        { type: 'paragraph', content: '9a' },
      ] as PagePartialBlock[];
      const copied = correctCopied(editor.blocksToHTMLLossy(blocks)).text.match(/\d[ab]/g);
      expect(copied, types[0]).toEqual(copied?.toSorted());
      expect(copied).toHaveLength(16);
    }
  },
);
