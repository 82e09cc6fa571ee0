import { expect, test, vi } from 'vitest';
import { callDrawings } from '../session/drawingCalls.ts';
import { saveSlidesAs } from './slideCommands.ts';

const openNext = vi.hoisted(() => vi.fn());
vi.mock('../../../platform/pages/navigation.ts', () => ({ openPageFromHere: () => openNext, openPage: vi.fn() }));
vi.mock('../../../ui/index.ts', () => ({ addToast: vi.fn(), confirm: vi.fn() }));
vi.mock('../session/drawingCalls.ts', () => ({ callDrawings: vi.fn(), drawingSpaceOf: () => ({ kind: 'personal' }) }));

test('opens a copy on the page where the user chose "Save as", with the link back to the board', async () => {
  const store = { getState: () => ({ document: { title: 'Concept', activePageId: 'page_4' } }) };
  const session = { id: 'concept', store, flush: async () => true } as never;
  vi.mocked(callDrawings).mockResolvedValueOnce({ documents: [] } as never);
  vi.mocked(callDrawings).mockResolvedValueOnce({ document: { id: 'copy', activePageId: 'page_4_of_copy' } } as never);
  await saveSlidesAs(session, { boardId: 'house' as never, canvas: 'plan' });
  expect(callDrawings).toHaveBeenLastCalledWith(
    'drawing-document:create',
    expect.objectContaining({ cloneDocumentFromId: 'concept', activePageId: 'page_4' }),
  );
  const place = { id: 'house', document: 'copy', page: 'page_4_of_copy', canvas: 'plan' };
  expect(openNext).toHaveBeenCalledWith('slides', place);
});
