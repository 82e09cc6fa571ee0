import { expect, test, vi } from 'vitest';
import { addNode } from '../../../board/gestures/placeGesture.ts';
import { copySlides } from '../list/slideCommands.ts';
import { placeChosenSlides } from './slideCards.ts';

vi.mock('../../../board/gestures/placeGesture.ts', () => ({ addNode: vi.fn() }));
vi.mock('../../../board/gestures/freePlace.ts', () => ({ findFreePlace: () => ({ x: 0, y: 0 }) }));
vi.mock('../list/slideCommands.ts', () => ({ copySlides: vi.fn(), openSlides: vi.fn() }));

const canvas = { board: { boardId: 'house' }, projectName: () => 'House', showAdded: () => {} } as never;

test('copies chosen slides of another project, because boards refuse cards of other projects', async () => {
  const own = { id: 'drawing_11111111', title: 'Plan', boardId: 'house' };
  const foreign = { id: 'drawing_22222222', title: 'Lobby', boardId: 'hotel' };
  const copy = { ...foreign, id: 'drawing_33333333', boardId: 'house', kind: 'slides', teamBoard: false } as const;
  vi.mocked(copySlides).mockResolvedValue(copy);
  await placeChosenSlides(canvas, own);
  expect(copySlides).not.toHaveBeenCalled();
  await placeChosenSlides(canvas, foreign);
  expect(copySlides).toHaveBeenCalledWith('hotel', foreign, expect.objectContaining({ id: 'house' }));
  const placed = vi.mocked(addNode).mock.calls.map(([, node]) => node.data);
  expect(placed).toMatchObject([
    { documentId: own.id, boardId: 'house' },
    { documentId: copy.id, boardId: 'house' },
  ]);
});
