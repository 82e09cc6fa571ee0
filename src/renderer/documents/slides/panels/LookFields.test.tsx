// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { openTestScreen } from '../../../ui/testScreen.ts';
import { TextFields } from './LookFields.tsx';

// Labels become their translation keys, so the test needs no loaded texts.
vi.mock('react-i18next', () => ({ useTranslation: () => ({ t: String }) }));

// Reads the first input in the fields, so it relies on the font choice being placed before the
// font size.
test('shows the name of an imported font without its replacements', async () => {
  const text = { fontFamily: '"Calibri", sans-serif', fontSize: 20, bold: false, italic: false, underline: false };
  const { screen, close } = await openTestScreen(<TextFields text={{ ...text, align: 'left' }} onChange={() => {}} />);
  expect(screen.querySelector('input')?.value).toBe('Calibri');
  close();
});
