// @vitest-environment jsdom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import { openTestScreen } from '../../../ui/testScreen.ts';
import { sheets } from '../state/index.ts';
import SheetEditor from './SheetEditor.tsx';

const editor = vi.hoisted(() => ({
  ready: Promise.resolve(),
  show() {},
  setDark() {},
  focus() {},
  dispose() {},
  setEditable() {},
  cancelTyping: vi.fn(),
  finishTyping: vi.fn(async () => {}),
}));
vi.mock('./workbookEditor.ts', () => ({ CELL_INPUT: 'cell', createWorkbookEditor: async () => editor }));

test.each([
  [
    'does not enter a half-typed amount if the sheet was deleted somewhere else',
    'sheet_not_found',
    ['cancelTyping', 'finishTyping'],
  ],
  ['enters the text of the open cell when the user leaves the sheet', null, ['finishTyping']],
])('%s', async (_, detailError, calls) => {
  const called: string[] = [];
  editor.cancelTyping.mockImplementation(() => called.push('cancelTyping'));
  editor.finishTyping.mockImplementation(async () => void called.push('finishTyping'));
  const { close } = await openTestScreen(
    <SheetEditor workbook={() => null} reloadToken={0} editable onEditor={() => {}} />,
  );
  await act(async () => sheets.store.setState({ detailError }));
  close();
  expect(called).toEqual(calls);
});
