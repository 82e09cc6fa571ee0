// @vitest-environment jsdom
import { act } from 'react';
import { expect, onTestFinished, test } from 'vitest';
import { openTestScreen } from '../../ui/testScreen.ts';
import { followKeyboard, followWorkArea } from '../../ui/workArea.ts';
import { ColorField } from './fields.tsx';

// Each row names the control used after the color field. Both must lead the keyboard back to the
// plain text field at the top.
test.each([
  ['another control was used', '[type="checkbox"]'],
  ['a swatch was chosen', '.mantine-ColorInput-swatch'],
])('the keyboard returns to the text that was written before the color when %s', async (_case, next) => {
  const { screen, close } = await openTestScreen(
    <>
      <input />
      <ColorField label="Color" value="#8D6E52" onChange={() => {}} />
      <input type="checkbox" />
    </>,
  );
  // Registered for cleanup, so the listeners of one row don't reach the next.
  for (const end of [close, followWorkArea(screen), followKeyboard()]) onTestFinished(end);
  const [title, color] = screen.querySelectorAll('input');
  title?.focus();
  // Functions, because each control is looked up when its turn comes: a swatch need not exist
  // before the color field was used.
  for (const find of [() => color, () => document.querySelector<HTMLElement>(next)]) {
    await act(async () => {
      const control = find();
      // `click()` sends no pointer events and moves no focus, so the test does both by hand.
      control?.dispatchEvent(new Event('pointerdown', { bubbles: true }));
      // A swatch leaves the focus in the field.
      if (control instanceof HTMLInputElement) control.focus();
      control?.dispatchEvent(new Event('pointerup', { bubbles: true }));
      control?.click();
    });
  }
  expect(document.activeElement).toBe(title);
});
