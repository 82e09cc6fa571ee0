import { afterEach, expect, test, vi } from 'vitest';
import { copiedObjects, setCopiedObjects } from './clipboard.ts';

afterEach(() => vi.unstubAllGlobals());

test('pastes objects in another window of the same account', async () => {
  const written: Record<string, string>[] = [];
  vi.stubGlobal('ClipboardItem', Object);
  vi.stubGlobal('navigator', { clipboard: { write: async ([item]: never[]) => void (item && written.push(item)) } });
  const objects = [{ type: 'i-text', text: '“거실” <b>' }];
  setCopiedObjects({ documentSpace: { kind: 'personal' }, documentId: 'drawing_1', objects });
  const html = `<meta charset="utf-8">${written[0]?.['text/html']}`;
  vi.resetModules();
  const otherWindow = await import('./clipboard.ts');
  const pasted = otherWindow.copiedObjects(html);
  expect(pasted).toEqual(copiedObjects(html));
  if (pasted) otherWindow.moveCopied(pasted, { ...pasted, documentId: 'drawing_2' });
  expect(otherWindow.copiedObjects('<p>copied later</p>')).toBeNull();
  const { setCurrentAccount } = await import('../../../bridge/account.ts');
  setCurrentAccount({ userId: 'another', signedIn: true, sessionIncarnation: 1 });
  expect(otherWindow.copiedObjects(html)).toBeNull();
});
