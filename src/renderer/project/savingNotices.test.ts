// @vitest-environment jsdom
import { expect, it, vi } from 'vitest';
import { addToast, dismissToast } from '../ui/index.ts';
import { replaceBoardNotices, showConflictNotice } from './savingNotices.ts';

vi.mock('../ui/index.ts', () => ({ addToast: vi.fn(), dismissToast: vi.fn() }));

it('shows a notice about a conflict only while no page asks the user about it', async () => {
  const conflict = {
    boardId: 'house',
    canvasId: 'bath',
    name: 'House',
    status: 'newer-elsewhere',
    revision: 5,
  } as const;
  const closePage = replaceBoardNotices('bath');
  await showConflictNotice(conflict);
  expect(addToast).not.toHaveBeenCalled();
  closePage();
  await showConflictNotice(conflict);
  expect(addToast).toHaveBeenCalledOnce();
  const key = vi.mocked(addToast).mock.calls[0]?.[0].replaceKey;
  vi.mocked(dismissToast).mockClear();
  replaceBoardNotices('bath');
  expect(dismissToast).toHaveBeenCalledWith(key);
});
