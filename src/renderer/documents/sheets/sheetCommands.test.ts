// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import type { WorkbookSnapshot } from '../../../shared/office/workbookSnapshot.ts';
import { saveDownload } from '../../platform/downloads/downloadActivity.ts';
import { addToast, dismissToast } from '../../ui/index.ts';
import { saveExcel } from './sheetCommands.ts';

const file = vi.hoisted(() => Promise.withResolvers<Uint8Array>());
vi.mock('./export/sheetSnapshotToXlsx.ts', () => ({ sheetSnapshotToXlsx: () => file.promise }));
vi.mock('../../platform/downloads/downloadActivity.ts', () => ({
  saveDownload: vi.fn(async () => ({ success: true })),
}));
vi.mock('../../ui/toasts.tsx', async (original) => ({
  ...(await original<object>()),
  addToast: vi.fn(() => 'notice'),
  dismissToast: vi.fn(),
}));

test('shows a notice while a sheet is calculated and until its Excel file is complete', async () => {
  const workbook = Promise.withResolvers<WorkbookSnapshot>();
  const saved = saveExcel(workbook.promise, 'Estimate');
  await vi.waitFor(() => expect(addToast).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ duration: 0 })));
  workbook.resolve({ sheetOrder: [], sheets: {} });
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(dismissToast).not.toHaveBeenCalled();
  file.resolve(new Uint8Array());
  await saved;
  expect(dismissToast).toHaveBeenCalledExactlyOnceWith('notice');
  expect(dismissToast).toHaveBeenCalledBefore(vi.mocked(saveDownload));
});
