// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTable } from '../../../../shared/board/table/tableModel.ts';
import { copiedObjects, setCopiedObjects } from './clipboard.ts';

const SLIDES = { documentSpace: { kind: 'personal' as const }, documentId: 'drawing_1' };
let written: Record<string, string>[];

beforeEach(() => {
  written = [];
  vi.stubGlobal('ClipboardItem', Object);
  vi.stubGlobal('navigator', { clipboard: { write: async ([item]: never[]) => void (item && written.push(item)) } });
});
afterEach(() => vi.unstubAllGlobals());

test('copies texts, tables and photos for boards', async () => {
  const objects = [{ text: 'Sofa' }, { sornTable: createTable(1, 2) }];
  const photos = [new Blob(['photo'], { type: 'image/png' }), null];
  await setCopiedObjects(
    { ...SLIDES, objects },
    photos.map(async (photo) => photo),
  );
  expect(written.at(-1)?.['text/html']).toMatch(/>Sofa<.*<table .*<img src="data:image\/png;base64,cGhvdG8=">$/);
});

test('pastes objects in another window of the same account', async () => {
  const objects = [{ type: 'i-text', text: '“거실” <b>' }];
  void setCopiedObjects({ ...SLIDES, objects });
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
