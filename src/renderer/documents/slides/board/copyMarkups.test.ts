import { expect, test, vi } from 'vitest';
import { node } from '../../../../shared/board/testBoards.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { addToast } from '../../../ui/index.ts';
import { callDrawings } from '../session/drawingCalls.ts';
import { copyMarkups } from './copyMarkups.ts';

vi.mock('../../../bridge/index.ts', async (original) => ({
  ...(await original<typeof import('../../../bridge/index.ts')>()),
  invokeMain: vi.fn(async () => ({ success: true, newIds: {} })),
}));
vi.mock('../../../ui/index.ts', () => ({ addToast: vi.fn() }));
vi.mock('../session/drawingCalls.ts', () => ({ callDrawings: vi.fn(), drawingSpaceOf: () => ({ kind: 'personal' }) }));

test('copies the slides that were drawn on pasted images, also if the first attempt was offline', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const image = (id: string) => ({ ...node(id), type: 'mediaNode', data: { assetId: 'oak' } });
  const documents = [
    { id: 'drawing_ours', boardId: 'house', sourceNodeId: 'photo@1' },
    { id: 'drawing_other', boardId: 'house', sourceNodeId: 'plan@0' },
    // A duplicate of the project has the same ids.
    { id: 'drawing_duplicate', boardId: 'house-copy', sourceNodeId: 'photo@1' },
  ];
  vi.mocked(callDrawings)
    .mockResolvedValueOnce({ documents: [], isComplete: false } as never)
    .mockResolvedValueOnce({ documents, isComplete: true } as never);
  const projects = { from: 'house' as ProjectId, to: 'studio' as ProjectId };
  await copyMarkups([{ before: image('photo'), after: image('copy') }], projects);
  expect(invokeMain).not.toHaveBeenCalled();
  vi.mocked(addToast).mock.lastCall?.[0].actions?.[0]?.onClick();
  await vi.waitFor(() => expect(invokeMain).toHaveBeenCalled());
  expect(invokeMain).toHaveBeenCalledWith(
    'item-copy:copy-documents',
    expect.objectContaining({ documentIds: ['drawing_ours'], newNodeIds: { photo: 'copy' } }),
  );
});
