// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { pause } from '../../../shared/async/pause.ts';
import { createNewImageDocument } from '../document/documentActions.ts';
import { createEditorDocument } from '../document/editorDocument.ts';
import { newTextLayer } from '../tools/layerTools.ts';
import { toolOptions } from '../tools/toolOptions.ts';
import { createImageEditor } from './imageEditor.ts';
import { createLayerCommands } from './layerCommands.ts';

test.each([null, { x: 10, y: 10 }])('closes a text that is deleted while it is written: started at %o', (textStart) => {
  const { doc } = createNewImageDocument({ width: 100, height: 50 }, 'transparent');
  const title = newTextLayer('title', { x: 10, y: 10 }, toolOptions.getState().text, '#000000');
  const editor = createImageEditor(createEditorDocument({ ...doc, layers: [title], activeLayerId: 'title' }));
  editor.ui.setState({ textId: 'title', textStart });
  createLayerCommands(editor).remove();
  expect(editor.doc().layers).toEqual([]);
  expect(editor.ui.getState().textId).toBeNull();
});

test('is idle only after the result of a task was combined with the selection', async () => {
  const { doc } = createNewImageDocument({ width: 100, height: 50 }, 'transparent');
  const editor = createImageEditor(createEditorDocument(doc));
  const steps: string[] = [];
  const select = async () => {
    for (const step of ['found', 'combined']) {
      await editor.work(() => pause(5));
      steps.push(step);
    }
  };
  void select();
  await editor.idle();
  expect(steps).toEqual(['found', 'combined']);
});
