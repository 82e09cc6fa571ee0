// @vitest-environment jsdom
import { act } from 'react';
import { expect, onTestFinished, test } from 'vitest';
import { openTestScreen } from '../../ui/testScreen.ts';
import { followKeyboard, followWorkArea } from '../../ui/workArea.ts';
import { ColorField } from './fields.tsx';

test('the keyboard returns to the text that was written before a color was changed', async () => {
  const { screen, close } = await openTestScreen(
    <>
      <input />
      <ColorField label="Color" value="#8D6E52" onChange={() => {}} />
      <input type="checkbox" />
    </>,
  );
  for (const end of [close, followWorkArea(screen), followKeyboard()]) onTestFinished(end);
  const [title, color, checkbox] = screen.querySelectorAll('input');
  title?.focus();
  for (const control of [color, checkbox]) {
    await act(async () => {
      control?.dispatchEvent(new Event('pointerdown', { bubbles: true }));
      control?.focus();
      control?.dispatchEvent(new Event('pointerup', { bubbles: true }));
      control?.click();
    });
  }
  expect(document.activeElement).toBe(title);
});
