// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { Slice } from 'prosemirror-model';
import { EditorView } from 'prosemirror-view';
import { expect, test, vi } from 'vitest';
import { type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { dropBetweenLines } from './dropBetweenLines.ts';

test.each([
  ['upper', 5, 'above'],
  ['lower', 15, 'below'],
])('a block that is dropped on the %s half of a line lands %s it', (_half, top, place) => {
  const initialContent = [{ type: 'paragraph', content: 'Oak doors' }, { type: 'paragraph' }] as PagePartialBlock[];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent, extensions: [dropBetweenLines()] });
  // The mouse is at the third letter.
  vi.spyOn(EditorView.prototype, 'posAtCoords').mockReturnValue({ pos: 6, inside: 2, affinity: 0 });
  vi.spyOn(Element.prototype, 'getBoundingClientRect').mockReturnValue(new DOMRect(0, 0, 100, 20));
  editor.mount(document.body.appendChild(document.createElement('div')));
  const view = editor.prosemirrorView;
  expect(view.posAtCoords({ left: 30, top })?.pos, 'nothing is dragged').toBe(6);
  const { content } = view.state.doc.slice(1, 1 + (view.state.doc.nodeAt(1)?.nodeSize ?? 0));
  view.dragging = { slice: new Slice(content, 0, 0), move: true };
  expect(view.posAtCoords({ left: 30, top })?.pos).toBe(place === 'above' ? 1 : 14);
});
