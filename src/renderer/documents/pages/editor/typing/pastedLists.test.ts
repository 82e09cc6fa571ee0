// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, test, vi } from 'vitest';
import { pageSchema } from '../pageSchema.tsx';
import { correctedHtml } from './foreignClipboard.ts';
import { withListBelowText } from './pastedLists.ts';

/** A list item as Word copies it. */
const line = (level: number, mark: string, text: string) =>
  `<p class=MsoListParagraph style='text-indent:-20pt;mso-list:l0 level${level} lfo1'><![if !supportLists]><span lang=EN-US><span style='mso-list:Ignore'>${mark}<span style='font:7pt "Times New Roman"'>&nbsp;&nbsp; </span></span></span><![endif]>${text}<o:p></o:p></p>\n`;
const item = (text: string) => `<li class=MsoNormal style='mso-list:l0 level1 lfo1'>${text}<o:p></o:p></li>`;

const googleItem = (style: string, text: string) =>
  `<li dir="ltr" style="list-style-type:${style};font-size:11pt;" aria-level="1"><p dir="ltr" role="presentation"><span>${text}</span></p></li>`;

const googleTask = (isChecked: boolean, text: string) =>
  `<li dir="ltr" role="checkbox" aria-checked="${isChecked}" style="list-style-type:none;" aria-level="1"><img src="data:image/png;base64,iVBORw0KGgo=" alt="box" aria-roledescription="checkbox" /><p dir="ltr" style="display:inline-block;" role="presentation"><span>${text}</span></p></li>`;

const slideLine = (indent: string, format: string, mark: string, text: string) =>
  `<div style='margin-left:${indent};text-indent:-.25in'><span style='font-size:20pt'><span style='mso-special-format:${format};font-family:${mark.length > 1 ? 'Arial' : 'Wingdings'}'>${mark}</span></span><span lang=KO>${text}</span></div>\n`;

type Block = ReturnType<typeof editor.tryParseHTMLToBlocks>[number];
const editor = BlockNoteEditor.create({ schema: pageSchema });

/** For example "3.Floor(가. Oak)" for a list that starts with 3. The following items begin with "+". */
function describe({ type, props, content, children }: Block): string {
  const number = 'start' in props && props.start ? `${props.start}.` : '+';
  const box = 'checked' in props && props.checked ? '[x]' : '[]';
  const mark = { numberedListItem: number, bulletListItem: '*', checkListItem: box }[type as string] ?? '';
  const text = Array.isArray(content) ? content.map((part) => ('text' in part ? part.text : '')).join('') : type;
  return `${mark}${text}${children.length > 0 ? `(${children.map(describe).join(' | ')})` : ''}`;
}

test.each([
  [
    'clauses of a contract',
    line(1, '1.', 'Scope') +
      line(2, '가.', 'Floor') +
      line(3, '1)', 'Oak') +
      line(2, '나.', 'Wall') +
      line(1, '2.', 'Term'),
    ['+Scope(가. Floor(1) Oak) | 나. Wall)', '+Term'],
  ],
  [
    'a selection with an empty line',
    `${line(1, '5.', 'Price')}<p><o:p>&nbsp;</o:p></p>${line(1, '6.', 'Delay')}${line(1, '·', 'Oak')}${line(1, '7.', 'Law')}`,
    ['5.Price', '', '6.Delay', '*Oak', '7.Law'],
  ],
  ['numbers that do not continue', line(1, '1.', 'a') + line(1, '1.', 'b') + line(1, '2.', 'c'), ['+a', '1. b', '2.c']],
  [
    'headings',
    '<h1 style="mso-list:l0 level1 lfo1"><span style="mso-list:Ignore">제1조&nbsp; </span>Scope</h1>',
    ['제1조 Scope'],
  ],
  [
    'simple lists of Word',
    `<ol start=3 type=1>${item('a')}${item('b')}</ol>${line(2, '가.', 'c')}<ol start=5 type=1>${item('d')}</ol>`,
    ['3.a', '+b(가. c)', '+d'],
  ],
  [
    'lists of Google Docs',
    `<ol>${googleItem('decimal', 'a')}<ol>${googleItem('lower-alpha', 'b')}${googleItem('lower-alpha', 'c')}</ol>${googleItem('decimal', 'd')}</ol><ol>${googleItem('upper-roman', 'e')}</ol>`,
    ['+a(a. b | b. c)', '+d', 'I. e'],
  ],
  [
    'letters below a number',
    '<ol><li>a<ol type="a"><li>b</li><li><p>c</p></li></ol></li><li>d</li></ol>',
    ['+a(a. b | b. c)', '+d'],
  ],
  ['a list with letters', '<ol type="a" start="2"><li>a</li><li><p>b</p></li></ol>', ['b. a', 'c. b']],
  [
    'a list whose first item has a list',
    '<ol start="2"><li><p>a</p><ul><li><p>b</p></li></ul></li><li><p>c</p><ol><li>d</li></ol></li></ol>',
    ['2.a(*b)', '+c(+d)'],
  ],
  ['a checklist of Google Docs', `<ul>${googleTask(true, 'a')}${googleTask(false, 'b')}</ul>`, ['[x]a', '[]b']],
  [
    'a slide of PowerPoint',
    slideLine('0in', 'bullet', 'l', 'a') +
      slideLine('.5in', 'bullet', 'n', 'b') +
      slideLine('0in', '"numbullet3\\,1"', '1.', 'c') +
      slideLine('0in', '"numbullet3\\,1"', '2.', 'd') +
      "<p style='margin-left:0in'><span>e</span></p>",
    ['*a(*b)', '+c', '+d', 'e'],
  ],
])('keeps the numbers and marks of %s', (_, html, blocks) => {
  const corrected = correctedHtml({ html, text: '' }, false);
  expect(editor.tryParseHTMLToBlocks(corrected).map(describe)).toEqual(blocks);
  // The corrected content is pasted again, so it must not change any more.
  expect(correctedHtml({ html: corrected, text: '' }, false)).toBe(corrected);
});

test.each([
  ['<ol><li>Ash</li><li>Elm</li></ol>', ['Oak', '+Ash', '+Elm']],
  ['<ol><li>Ash</li></ol>', ['OakAsh']],
  ['<p>Ash</p><ul><li>Elm</li><li>Fir</li></ul>', ['OakAsh', '*Elm', '*Fir']],
])('pastes %s after a text without changing its numbers', (html, blocks) => {
  vi.stubGlobal('ClipboardEvent', Event);
  const page = BlockNoteEditor.create({ schema: pageSchema, initialContent: [{ type: 'paragraph', content: 'Oak' }] });
  page.mount(document.body.appendChild(document.createElement('div')));
  page.setTextCursorPosition(page.document[0]?.id ?? '', 'end');
  const corrected = withListBelowText(html);
  page.pasteHTML(corrected);
  expect(page.document.map(describe)).toEqual(blocks);
  expect(withListBelowText(corrected)).toBe(corrected);
});

test.each([
  ['Word', line(1, '1.', '12,000') + line(1, '2.', '15,000')],
  ['websites', '<ol><li>12,000</li><li><p>15,000</p></li></ol>'],
])('writes lists of %s in cells with their numbers and one line for each item', (_, list) => {
  for (const [html, isInCell] of [
    [`<table><tr><td>${list}</td><td></td></tr></table>`, false],
    [list, true],
  ] as const) {
    const { body } = new DOMParser().parseFromString(correctedHtml({ html, text: '' }, isInCell), 'text/html');
    if (!isInCell) for (const br of body.querySelectorAll('br')) br.replaceWith('|');
    expect(body.textContent.replace(/\s+/g, ' ').trim()).toMatch(/^1\. 12,000 ?\|? ?2\. 15,000$/);
  }
});

test('leaves out hidden text and comments of Word', () => {
  const anchor =
    "<span class=MsoCommentReference><a class=msocomanchor href='#_msocom_1'>[Kim1]</a><span style='mso-special-character:comment'>&nbsp;</span></span>";
  const comments =
    "<div style='mso-element:comment-list'><hr class=msocomoff><div style='mso-element:comment'><p>Cost 980</p></div></div>";
  const html = `<p><a style='mso-comment-reference:Kim_1'>Wall</a>${anchor}<span style='display:none;mso-hide:all'>18%</span></p>${comments}`;
  const { body } = new DOMParser().parseFromString(correctedHtml({ html, text: '' }, false), 'text/html');
  expect(body.textContent).toBe('Wall');
});
