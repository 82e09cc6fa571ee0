// @vitest-environment jsdom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import type { LibraryFile } from '../../../shared/fileLibrary/libraryFiles.ts';
import type { ProjectDialogProps } from '../../documents/items/CopyItemDialog.tsx';
import { addToast } from '../../ui/index.ts';
import { openTestScreen } from '../../ui/testScreen.ts';
import { CopyFilesDialog } from './CopyFilesDialog.tsx';

/**
 * `vi.mock` calls are moved above the imports, so the mock function has to be created with
 * `vi.hoisted` to exist by then.
 */
const dialog = vi.hoisted(() => vi.fn((_props: ProjectDialogProps) => null));
vi.mock('../../documents/items/CopyItemDialog.tsx', () => ({ editableProjects: () => [], ProjectDialog: dialog }));
vi.mock('../../ui/index.ts', async (original) => ({ ...(await original<object>()), addToast: vi.fn() }));
// Only the request is replaced. The other exports stay real, including the one that the dialog
// uses to handle failures.
vi.mock('./libraryCalls.ts', async (original) => ({
  ...(await original<object>()),
  fileLibraryRequest: async () => ({}),
}));
vi.mock('./transfers.ts', () => ({ noteNewFiles() {} }));

test('offers to open the project to which files were copied', async () => {
  const files = [{ id: 'plan', boardId: 'villa' }] as unknown as LibraryFile[];
  const { close } = await openTestScreen(<CopyFilesDialog files={files} onClose={() => {}} />);
  // The mocked dialog renders nothing, so the test makes the choice through its last props. The
  // file belongs to 'villa', so it is not skipped when 'loft' is the target.
  await act(async () => dialog.mock.lastCall?.[0].onChoose({ id: 'loft', name: 'Loft' }));
  // The first action of the toast is the one that opens the project.
  const [open] = vi.mocked(addToast).mock.lastCall?.[0].actions ?? [];
  open?.onClick();
  expect(location.hash).toBe('#/board?id=loft');
  close();
});
