import { expect, test, vi } from 'vitest';
import { keyNameOf, pasteOnSlide } from './useShortcuts.ts';

test.each([
  ['v', 'KeyV', 'v'],
  ['ㅍ', 'KeyV', 'V'],
  ['}', 'BracketRight', ']'],
  // On a French keyboard, this key lies where others have M.
  [',', 'KeyM', ','],
  ['Escape', 'Escape', 'Escape'],
])('%s on %s counts as %s', (key, code, name) => {
  expect(keyNameOf({ key, code })).toBe(name);
});

test('pastes a picture from the clipboard, and otherwise the copied objects', () => {
  const workspace = { commands: { paste: vi.fn() }, insertPictures: vi.fn() };
  const picture = new File([], 'room.png', { type: 'image/png' });
  pasteOnSlide(workspace, { files: [picture] as unknown as FileList });
  expect(workspace.insertPictures).toHaveBeenCalledWith([picture]);
  expect(workspace.commands.paste).not.toHaveBeenCalled();

  pasteOnSlide(workspace, { files: [] as unknown as FileList });
  expect(workspace.commands.paste).toHaveBeenCalledOnce();
});
