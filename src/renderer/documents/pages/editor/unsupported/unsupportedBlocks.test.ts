// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, it } from 'vitest';
import type { PageBlock } from '../../../../../shared/pages/pageBlocks.ts';
import { type PageEditorCore, pageSchema } from '../pageSchema.tsx';
import { showBlocks } from '../showBlocks.ts';
import { toEditorBlocks, toStoredBlocks } from './unsupportedBlocks.ts';

const text = (words: string, styles = {}) => ({ type: 'text', text: words, styles });
const line = (id: string) => ({ id, type: 'paragraph', content: [text(id)], children: [] });

it.each<[string, PageBlock]>([
  ['a video', { id: 'x', type: 'video', props: { url: 'https://a.example/b.mp4' }, children: [line('below')] }],
  ['an unknown type', { id: 'x', type: 'poll', props: { votes: 3 }, content: { options: ['oak'] }, children: [] }],
  ['no text in a table', { id: 'x', type: 'table', content: 'oak', children: [] }],
  ['an unknown text style', { id: 'x', type: 'paragraph', content: [text('a', { glow: true })], children: [] }],
  ['an unknown inline item', { id: 'x', type: 'heading', content: [{ type: 'mention', props: {} }], children: [] }],
])('opens a page with %s and returns the block unchanged', (_, block) => {
  const page = [line('first'), { ...line('parent'), children: [block] }, line('end')];
  const opened = BlockNoteEditor.create({ schema: pageSchema, initialContent: toEditorBlocks(page) });
  const updated = BlockNoteEditor.create({ schema: pageSchema, initialContent: toEditorBlocks([line('first')]) });
  showBlocks(updated as unknown as PageEditorCore, page);
  for (const editor of [opened, updated]) {
    const stored = toStoredBlocks(editor.document as readonly PageBlock[]);
    expect(stored).toMatchObject([{ id: 'first' }, { id: 'parent' }, { id: 'end' }]);
    expect(stored[1]?.children?.[0]).toMatchObject(block);
  }
});

it('opens stored headings of level 6 as level 3', () => {
  const heading = { id: 'x', type: 'heading', props: { level: 6 }, content: [text('oak')] };
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent: toEditorBlocks([heading]) });
  expect(editor.document[0]).toMatchObject({ type: 'heading', props: { level: 3 } });
});
