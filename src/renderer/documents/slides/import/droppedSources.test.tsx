// @vitest-environment jsdom
import { createPortal } from 'react-dom';
import { expect, test, vi } from 'vitest';
import { openTestScreen } from '../../../ui/testScreen.ts';
import { readDroppedSources } from './sourceFiles.ts';

// sourceFiles.ts imports this module, but the test opens no PDF.
vi.mock('../../../board/files/pdfRenderer.ts', () => ({}));

test('takes files that are dropped on a list, but not on its open dialog', async () => {
  const dropped: string[][] = [];
  // React passes events from a portal to its parent component. The handler therefore also runs for
  // the dialog, although that is outside the section in the DOM.
  const { close } = await openTestScreen(
    <section aria-label="Slides" onDrop={(event) => dropped.push(readDroppedSources(event).map(({ name }) => name))}>
      {createPortal(<dialog />, document.body)}
    </section>,
  );
  const dataTransfer = { files: [new File(['x'], 'plan.pdf', { type: 'application/pdf' })] };
  for (const place of ['section', 'dialog']) {
    const drop = new Event('drop', { bubbles: true, cancelable: true });
    document.querySelector(place)?.dispatchEvent(Object.assign(drop, { dataTransfer }));
  }
  // Both drops reached the handler, but the second one delivered no files.
  expect(dropped).toEqual([['plan.pdf'], []]);
  await close();
});
