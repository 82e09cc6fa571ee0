// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

vi.mock('react-i18next', () => ({ useTranslation: () => ({ t: (key: string) => key }) }));
vi.mock('../../../locales/index.ts', () => ({ textOf: (key: string) => key }));
vi.mock('../../../ui/index.ts', () => ({ Button: () => null, Message: () => null }));
vi.mock('./SourcePicker.tsx', () => ({ SourcePicker: () => null }));
vi.mock('./sourcePicture.ts', () => ({ sourceOfFile: async ({ name }: File) => name }));

import { SourceDrop } from './SourceDrop.tsx';

test('takes a pasted image while no field has the focus, but not the image of copied cells', async () => {
  const onPick = vi.fn();
  const field = document.body.appendChild(document.createElement('input'));
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () => root.render(<SourceDrop boardId={null} onPick={onPick} />));
  const paste = async (target: Element, name: string, html = '') => {
    const clipboardData = { files: [new File([''], name)], getData: () => html };
    await act(async () =>
      target.dispatchEvent(Object.assign(new Event('paste', { bubbles: true }), { clipboardData })),
    );
  };
  await paste(field, 'for the prompt');
  await paste(document.body, 'cells', '<table><tr><td>Oak</td></tr></table>');
  await paste(document.body, 'photo');
  expect(onPick).toHaveBeenCalledExactlyOnceWith('photo');
  act(() => root.unmount());
});
