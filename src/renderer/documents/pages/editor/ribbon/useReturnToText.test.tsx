// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import type { PageEditorCore } from '../pageSchema.tsx';
import { useReturnToText } from './useReturnToText.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

function Ribbon({ editor }: { editor: PageEditorCore }) {
  return (
    <div {...useReturnToText(editor)}>
      <button type="button" />
      <input />
    </div>
  );
}

test('returns to the field or text that had the focus last', () => {
  document.body.innerHTML = '<div id="ribbon"></div><div id="text" tabindex="0"></div><input data-field="items.0.d">';
  const [ribbon, text, field] = ['#ribbon', '#text', 'input'].map((one) => document.querySelector(one) as HTMLElement);
  const editor = { domElement: text, focus: () => text?.focus() } as unknown as PageEditorCore;
  act(() => createRoot(ribbon as HTMLElement).render(<Ribbon editor={editor} />));
  const button = ribbon?.querySelector('button') as HTMLElement;
  const press = ({ takesFocus }: { takesFocus: boolean }) =>
    act(() => {
      button.dispatchEvent(new Event('pointerdown', { bubbles: true }));
      if (takesFocus) button.focus();
      button.click();
    });
  field?.focus();
  press({ takesFocus: true });
  expect(document.activeElement).toBe(field);
  text?.focus();
  press({ takesFocus: false });
  expect(document.activeElement).toBe(text);
  // Ctrl+K opens the field of a link while the focus is in the text.
  const address = ribbon?.querySelector('input') as HTMLElement;
  act(() => address.focus());
  expect(document.activeElement).toBe(address);
});
