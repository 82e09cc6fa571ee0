// @vitest-environment jsdom
import { DesktopDialogService, IDialogService } from '@univerjs/preset-sheets-core';
import { Injector } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { forgetDialogPositions } from './dialogPositions.ts';

test('removes a closed dialog, so that it opens inside a window that was made smaller', () => {
  const parts = { registerComponent: () => ({ dispose() {} }) };
  const dialogs = new DesktopDialogService(new Injector(), parts as never, { closeAll() {} } as never);
  forgetDialogPositions(new Injector([[IDialogService, { useValue: dialogs }]]));
  const shown: string[][] = [];
  dialogs.getDialogs$().subscribe((options) => shown.push(options.map(({ id }) => id)));
  for (const id of ['search', 'format']) dialogs.open({ id });
  dialogs.close('search');
  expect(shown.at(-1)).toEqual(['format']);
});
