// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { BoardNode } from '../../../../shared/board/model.ts';
import type { LibraryItem } from '../../../../shared/library/libraryRecords.ts';
import { boardDocumentSources, listLibraryDocuments, localDocumentSources } from './documentSources.ts';

/**
 * All nodes share the id 'n', so each expected entry has the id 'board:n'.
 */
const node = (data: object, type = 'documentFileNode') => ({ id: 'n', type, data }) as unknown as BoardNode;

// The first node gets its format from `kind`, the second from its file name. The others are left
// out because of an unsupported format, a missing asset id and a different node type.
test('lists the documents of a board that can be converted to slides', () => {
  const nodes = [
    node({ assetId: 'a', kind: 'pptx', fileName: 'Deck', sizeBytes: 12 }),
    node({ assetId: 'b', fileName: 'Plan.PDF' }),
    node({ assetId: 'c', kind: 'dwg', fileName: 'Plan.dwg' }),
    node({ kind: 'pdf', fileName: 'Missing.pdf' }),
    node({ assetId: 'd', fileName: 'Note.pdf' }, 'noteNode'),
  ];
  // 'Deck' receives an extension, 'Plan.PDF' keeps its spelling, and the missing size becomes 0.
  expect(boardDocumentSources(nodes)).toEqual([
    { id: 'board:n', source: 'board', assetId: 'a', name: 'Deck.pptx', extension: 'pptx', sizeBytes: 12 },
    { id: 'board:n', source: 'board', assetId: 'b', name: 'Plan.PDF', extension: 'pdf', sizeBytes: 0 },
  ]);
});

test('detects the format of library items for which only the extension is stored', () => {
  const item = { id: 'i', assetType: 'Document', assetId: 'a', fileName: null, name: 'Deck', fileExt: '.ppt' };
  // Only the first item passes: the second is an image and the third has an unsupported format.
  // Its type 'Document' also shows that case is ignored.
  const items = [item, { ...item, assetType: 'image' }, { ...item, fileExt: '.dwg' }] as LibraryItem[];
  expect(localDocumentSources(items)).toMatchObject([{ id: 'local:i', name: 'Deck.ppt', extension: 'ppt' }]);
});

test('loads all pages of the list of a large library', async () => {
  const all = Array.from({ length: 450 }, (_, index) => ({
    id: `${index}`,
    assetType: 'document',
    assetId: 'a',
    name: `${index}.pdf`,
  }));
  // Answers with a slice and the full count. At 200 items per call, 450 items need the offsets 0,
  // 200 and 400.
  const invoke = async (_channel: string, { limit, offset }: { limit: number; offset: number }) => ({
    items: all.slice(offset, offset + limit),
    total: all.length,
  });
  globalThis.tarvexbrdBridge = { invoke, flags: {} } as never;
  expect((await listLibraryDocuments()).at(-1)?.name).toBe('449.pdf');
  globalThis.tarvexbrdBridge = undefined;
});
