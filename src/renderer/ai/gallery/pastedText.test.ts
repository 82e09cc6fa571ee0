import { expect, test } from 'vitest';
import { withoutControls } from './pastedText.ts';

test.each([
  ['a spreadsheet', 'Marble\tbath\r\n', 'Marble bath', 'Marble bath'],
  ['a presentation', 'Marble\vbath\u2028Seoul', 'Marble bath Seoul', 'Marble\nbath\nSeoul'],
])('removes the control characters that text from %s contains', (_, pasted, title, description) => {
  expect(withoutControls(pasted, ' ')).toBe(title);
  expect(withoutControls(pasted, '\n')).toBe(description);
});
