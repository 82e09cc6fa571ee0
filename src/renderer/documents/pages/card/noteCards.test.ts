import { expect, test, vi } from 'vitest';
import { node } from '../../../../shared/board/testBoards.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { addToast } from '../../../ui/index.ts';
import { pages } from '../state/index.ts';
import { storeNote, storeWaitingNotes } from './noteCards.ts';

vi.mock('../../../ui/index.ts', async (original) => ({
  ...(await original<typeof import('../../../ui/index.ts')>()),
  addToast: vi.fn(),
}));

// Node doesn't have this method of browsers yet.
Object.assign(Uint8Array.prototype, { toHex: () => 'ab' });

test('creates the page of a card that was named offline when the board is connected again, but only once', async () => {
  const card = { ...node('card'), type: 'noteNode', data: { title: 'Site visit' } };
  const edit = vi.fn();
  const scene = { byId: new Map([['card', { node: card }]]) };
  const canvas = {
    ...{ board: { boardId: 'house' }, viewId: 'cv1_house', assets: {}, edit },
    state: { getState: () => ({ scene }) },
  } as never;
  const create = vi.spyOn(pages.lists, 'createPageOfCard').mockRejectedValueOnce(codedError('network_unavailable'));
  create.mockResolvedValue({ id: 'page_1' } as never);
  expect(await storeNote(canvas, 'card', { isNaming: true })).toBeNull();
  expect(addToast).not.toHaveBeenCalled();
  storeWaitingNotes(canvas);
  storeWaitingNotes(canvas);
  await vi.waitFor(() => expect(edit).toHaveBeenCalled());
  expect(create).toHaveBeenCalledTimes(2);
  expect(create).toHaveBeenLastCalledWith('house', 'Site visit', expect.any(String));
});
