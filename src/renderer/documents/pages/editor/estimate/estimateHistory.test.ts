// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, test } from 'vitest';
import { PAGE_ESTIMATE_TYPE } from '../../../../../shared/pages/pageEstimateContract.ts';
import { recordOf } from '../../../../../shared/records/looseValues.ts';
import { type PageEditorCore, pageSchema } from '../pageSchema.tsx';
import { createEstimateHistory } from './estimateHistory.ts';

test('undoes and redoes all typing of one field together', () => {
  const initialContent = [{ id: 'estimate', type: PAGE_ESTIMATE_TYPE, props: { data: 'new' } }];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent } as never) as unknown as PageEditorCore;
  editor.mount(document.body.appendChild(document.createElement('div')));
  const history = createEstimateHistory(editor, 'estimate');
  const data = () => recordOf(editor.document[0]?.props).data;
  // The first two writes share -1 and so form one undo step, although they are separate
  // transactions. The new number -2 starts a second step.
  history.write({ data: 'S' }, -1);
  history.write({ data: 'Sofa' }, -1);
  history.write({ data: 'Sofa, 2' }, -2);
  const after = (step: 'undo' | 'redo') => {
    history[step]();
    return data();
  };
  // `map` runs the steps in order on the same editor, so each result builds on the one before. The
  // first undo takes back only ", 2"; the second skips "S" and goes straight to "new".
  expect((['undo', 'undo', 'redo', 'redo'] as const).map(after)).toEqual(['Sofa', 'new', 'Sofa', 'Sofa, 2']);
});
