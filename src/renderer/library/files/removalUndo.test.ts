// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest';
import type { Toast } from '../../ui/index.ts';
import { createRemovalUndo } from './removalUndo.ts';

let notice: Toast | null = null;
vi.mock('../../ui/index.ts', () => ({
  addToast: (toast: Toast) => {
    notice = toast;
  },
  dismissToast: () => {
    notice = null;
  },
  isToastShown: () => notice !== null,
}));

const undoOf = (toast: Toast | null) => toast?.actions?.[0]?.onClick ?? (() => {});
beforeEach(() => {
  notice = null;
});

test('restores the deletion that the notice names, although a newer one is still waiting for the server', async () => {
  const undo = createRemovalUndo();
  const [restore, restoreNewer] = [vi.fn(), vi.fn()];
  await undo.add({ count: 1, done: Promise.resolve(true), restore });
  void undo.add({ count: 2, done: new Promise(() => {}), restore: restoreNewer });
  undoOf(notice)();
  await vi.waitFor(() => expect(restore).toHaveBeenCalledOnce());
  expect(restoreNewer).not.toHaveBeenCalled();
});

test('restores the files once if "Undo" is double-clicked while the notice fades out', async () => {
  const undo = createRemovalUndo();
  const restore = vi.fn();
  await undo.add({ count: 1, done: Promise.resolve(true), restore });
  const click = undoOf(notice);
  click();
  click();
  await new Promise((resolve) => setTimeout(resolve));
  expect(restore).toHaveBeenCalledOnce();
});
