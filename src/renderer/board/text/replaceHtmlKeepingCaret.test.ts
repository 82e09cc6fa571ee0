// @vitest-environment jsdom
import { expect, it } from 'vitest';
import { replaceHtmlKeepingCaret, selectionAfterChanges, toggleList } from './replaceHtmlKeepingCaret.ts';

it.each([
  ['before words that somebody else inserts there', 'red| sofa', 'red| oak sofa', false],
  ['after the own words that redo restores there', 'red |sofa', 'red oak |sofa', true],
  ['in the own new line when somebody else has added one', 'list\n|', 'list\noak\n|', false],
  ['around a selected price that somebody else is typing', 'oak |6| won', 'oak |61| won', false],
  ['around a selected word before a new one', 'red |oak|', 'red |oak| sofa', false],
  ['around everything if all was selected', '|oak|', '|oak sofa|', false],
])('keeps the caret or selection %s', (_, start, end, isOwn) => {
  const placesIn = (text: string) => [...text.matchAll(/\|/g)].map(({ index }, earlier) => index - earlier);
  const [before, after] = [start.replaceAll('|', ''), end.replaceAll('|', '')];
  expect(selectionAfterChanges(placesIn(start), { before, after, isOwn })).toEqual(placesIn(end));
});

function openEditor(html: string) {
  const editor = document.body.appendChild(document.createElement('div'));
  editor.innerHTML = html;
  return editor;
}

it.each([
  ['becomes a list', 'oak<br>tile<br>wool', 'oak<ul><li>tile</li></ul>wool'],
  ['leaves the end of a list', '<ul><li>oak</li><li>tile</li></ul>', '<ul><li>oak</li></ul>tile'],
  [
    'leaves the middle of a list',
    '<ul><li>oak</li><li>tile</li><li>wool</li></ul>',
    '<ul><li>oak</li></ul>tile<ul><li>wool</li></ul>',
  ],
])('keeps exactly the line selected that %s', (_, before, after) => {
  const editor = openEditor(before);
  const words = document.evaluate('.//text()[.="tile"]', editor).iterateNext() as Text;
  getSelection()?.setBaseAndExtent(words, 0, words, words.length);
  document.execCommand = () => {
    editor.innerHTML = after;
    return true;
  };
  toggleList(editor, 'insertUnorderedList');
  const { anchorNode, anchorOffset, focusNode, focusOffset } = getSelection() as Selection;
  expect([anchorNode?.nodeValue, anchorOffset, focusNode?.nodeValue, focusOffset]).toEqual(['tile', 0, 'tile', 4]);
});

it('keeps the caret at the start of the line below a list when others change the text', () => {
  const editor = openEditor('<ul><li>oak</li></ul>tile');
  getSelection()?.collapse(editor.lastChild, 0);
  replaceHtmlKeepingCaret(editor, '<ul><li>red oak</li></ul>tile');
  expect(getSelection()?.anchorNode?.nodeValue).toBe('tile');
});
