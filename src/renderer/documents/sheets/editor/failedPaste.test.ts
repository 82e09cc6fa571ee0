import { SheetPasteCommand } from '@univerjs/preset-sheets-core';
import { CommandType } from '@univerjs/presets';
import { expect, test, vi } from 'vitest';
import { reportFailedPaste } from './failedPaste.ts';
import { openTestWorkbook } from './testWorkbook.ts';

test('tells the user when pasting fails, but not when other commands do', async () => {
  const { commands, injector, close } = openTestWorkbook({ s: {} });
  const fail = async () => {
    throw new Error('A step of this command failed.');
  };
  for (const id of [SheetPasteCommand.id, 'other']) {
    commands.registerCommand({ id, type: CommandType.COMMAND, handler: fail });
  }
  const onFailed = vi.fn();
  reportFailedPaste(injector, onFailed);
  await expect(commands.executeCommand('other')).rejects.toThrow('failed');
  expect(onFailed).not.toHaveBeenCalled();
  await expect(commands.executeCommand(SheetPasteCommand.id)).rejects.toThrow('failed');
  expect(onFailed).toHaveBeenCalledOnce();
  close();
});
