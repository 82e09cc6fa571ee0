/**
 * Updates copied cells when the results of their formulas arrive. Formulas are calculated in a worker, so a copy right
 * after an edit contains the previous sums, or the formulas themselves if they have no result yet.
 */
import { ISheetClipboardService, SheetsSelectionsService } from '@univerjs/preset-sheets-core';
import type { Injector } from '@univerjs/presets';
import { whenCalculated } from './calculation.ts';

type Content = ReturnType<ISheetClipboardService['generateCopyContent']>;

interface Copy {
  sheetId: string;
  content: Content;
  /** Reads the same cells again. */
  read: () => Content;
}

export function copyLateResults(injector: Injector): void {
  const clipboard = injector.get(ISheetClipboardService);
  const selections = injector.get(SheetsSelectionsService);
  const generate = clipboard.generateCopyContent.bind(clipboard);
  const copy = clipboard.copy.bind(clipboard);
  let latest: Copy | null = null;

  clipboard.generateCopyContent = (workbookId, sheetId, ...range) => {
    const read = () => generate(workbookId, sheetId, ...range);
    latest = { sheetId, content: read(), read };
    return latest.content;
  };
  clipboard.copy = async (options) => {
    const selection = selections.getCurrentLastSelection();
    const isCopied = await copy(options);
    const copied = latest;
    // Rejects if the user leaves the sheet.
    if (isCopied && copied) void copyAgain(copied).catch(() => {});
    return isCopied;

    async function copyAgain({ sheetId, content, read }: Copy): Promise<void> {
      await whenCalculated(injector);
      // Don't replace what the user has copied since, here or in another program.
      if (copied !== latest || !document.hasFocus() || clipboard.capturePasteTarget()?.subUnitId !== sheetId) return;
      const current = read();
      if (current?.plain === content?.plain || inputsOf(current) !== inputsOf(content)) return;
      // The user may have selected other cells. The editor reads the selection before it waits for the clipboard.
      const { getCurrentLastSelection } = selections;
      selections.getCurrentLastSelection = () => selection;
      const isDone = copy(options);
      selections.getCurrentLastSelection = getCurrentLastSelection;
      await isDone;
    }
  };
}

/** The cells may also have changed because the user has edited or cut them. */
function inputsOf(content: Content): string {
  const inputs: unknown[] = [];
  content?.matrixFragment.forValue((row, column, { f, si, v }) => {
    inputs.push([row, column, f ?? si ?? v]);
  });
  return JSON.stringify(inputs);
}
