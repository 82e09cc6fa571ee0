import { afterEach, expect, test, vi } from 'vitest';
import { setCopiedObjects } from '../editor/clipboard.ts';
import { keyNameOf, pasteOnSlide } from './useShortcuts.ts';

afterEach(() => vi.unstubAllGlobals());

test.each([
  ['v', 'KeyV', 'v'],
  ['ㅍ', 'KeyV', 'V'],
  ['}', 'BracketRight', ']'],
  // On a French keyboard, this key is at the place of M on others.
  [',', 'KeyM', ','],
  ['Escape', 'Escape', 'Escape'],
])('%s on %s counts as %s', (key, code, name) => {
  expect(keyNameOf({ key, code })).toBe(name);
});

test('pastes the content that was copied last', async () => {
  const workspace = { commands: { paste: vi.fn() }, insertPictures: vi.fn(), insertText: vi.fn() };
  const written: Record<string, string>[] = [];
  vi.stubGlobal('ClipboardItem', Object);
  vi.stubGlobal('navigator', { clipboard: { write: async ([item]: never[]) => void (item && written.push(item)) } });
  const paste = (transfer: { files?: File[]; html?: string; text?: string }) => {
    const { files = [], html = '', text = '' } = transfer;
    const texts: Record<string, string> = { 'text/html': html, 'text/plain': text };
    pasteOnSlide(workspace, { files: files as unknown as FileList, getData: (type) => texts[type] ?? '' });
  };
  const copied = { documentSpace: { kind: 'personal' as const }, documentId: 'drawing_1', objects: [{ text: 'wall' }] };
  setCopiedObjects(copied);
  // Right after copying, the system clipboard may still have the previous content.
  paste({ text: 'older' });
  await Promise.resolve();
  paste({ html: written[0]?.['text/html'], text: 'wall' });
  expect(workspace.commands.paste.mock.calls).toEqual([[copied], [copied]]);

  const picture = new File([], 'room.png', { type: 'image/png' });
  paste({ files: [picture] });
  expect(workspace.insertPictures).toHaveBeenCalledWith([picture]);
  paste({ html: '<b>oak</b>', text: 'oak\n' });
  expect(workspace.insertText).toHaveBeenCalledWith('oak');
  expect(workspace.commands.paste).toHaveBeenCalledTimes(2);
});
