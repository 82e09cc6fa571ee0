// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { AllSelection } from 'prosemirror-state';
import { expect, test } from 'vitest';
import { type PageEditorCore, type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { setTextType } from './TextTypeSelect.tsx';

test('changes the type of the selected lines, and keeps tables, estimates and images between them', () => {
  const initialContent = [
    { type: 'image', props: { url: 'tarvexbrd-asset:oak' } },
    { type: 'paragraph', content: 'Oak' },
    { type: 'table', content: { type: 'tableContent', rows: [{ cells: ['12,000'] }] } },
    { type: 'estimate' },
    { type: 'quote', content: 'Pine' },
  ] as PagePartialBlock[];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent }) as unknown as PageEditorCore;
  editor.mount(document.body.appendChild(document.createElement('div')));
  const [image, , table, estimate] = editor.document;
  editor.transact((change) => change.setSelection(new AllSelection(change.doc)));
  setTextType(editor, { type: 'heading', props: { level: 2 } });
  const heading = (text: string) => ({ type: 'heading', props: { level: 2 }, content: [{ text }] });
  expect(editor.document).toMatchObject([image, heading('Oak'), table, estimate, heading('Pine')]);
});
