/*
 * Checks the PowerShell calls and page measurements that place an editor over a board window,
 * without needing Windows. A fake run function decodes and records each script with its
 * environment and returns a fixed answer. A fake window evaluates the scripts sent to its page, so
 * title changes really happen. Fake timers drive the polling for moves.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AppWindow } from '../../../../desktop/contract.ts';
import type { ProgramRun, RunProgram } from '../../../../desktop/system/program.ts';
import { createUser32, createWindowCalls } from './windowsCalls.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Stands in for PowerShell. */
function answering(answer: ProgramRun | null) {
  const runs: { script: string; environment: NodeJS.ProcessEnv | undefined }[] = [];
  const run: RunProgram = async (_command, args, { environment } = {}) => {
    // The script is the last argument, in base64 of UTF-16LE, the form that -EncodedCommand takes.
    runs.push({ script: Buffer.from(args.at(-1) ?? '', 'base64').toString('utf16le'), environment });
    return answer;
  };
  return { run, runs };
}

test('gives an editor its owner, and returns the owner that Windows reports', async () => {
  const { run, runs } = answering({ exitCode: 0, output: '4711\r\n' });
  expect(await createUser32(run).setOwner(99, 4711)).toBe(4711);
  expect(runs).toMatchObject([{ environment: { EDITOR_WINDOW: '99', EDITOR_OWNER: '4711' } }]);
  expect(runs[0]?.script).toMatch(/SetWindowLongPtrW\(\$window, -8, \$owner\)[\s\S]*GetWindow\(\$window, 4\)/);
});

/** A window of 1000 by 800 pixels, whose page is shown at 125 %. */
function openWindow() {
  // In the order that measure() asks for: screenX, screenY, outerWidth, outerHeight, innerWidth,
  // innerHeight.
  const place = [100, 50, 1016, 838, 800, 640];
  const page = {
    title: '거실',
    async evaluate(expression: string) {
      if (expression.startsWith('[')) return place;
      const document = { title: page.title };
      new Function('document', expression)(document);
      page.title = document.title;
    },
  };
  return { page, place, window: { page, visible: true, minimized: false, destroyed: false } as unknown as AppWindow };
}

test.for([
  ['finds a board window by a mark in its title', { exitCode: 0, output: '4711' }, 4711],
  ['has no handle if the window isn’t found', { exitCode: 0, output: '' }, null],
  ['has no handle without PowerShell', null, null],
] as const)('%s', async ([_case, answer, handle]) => {
  const { page, window } = openWindow();
  const { run, runs } = answering(answer);
  const titles: string[] = [];
  // Notes the title at the moment PowerShell runs, because the mark is gone again once
  // windowHandle() returns.
  const calls = createWindowCalls((...call) => {
    titles.push(page.title);
    return run(...call);
  });
  expect(await calls.windowHandle(window)).toBe(handle);
  expect(titles).toEqual([`거실 · ${runs[0]?.environment?.WINDOW_MARK}`]);
  expect(page.title).toBe('거실');
});

test('measures the page within its window, and reports when the window moves or is minimized', async () => {
  const { place, window } = openWindow();
  const calls = createWindowCalls(answering({ exitCode: 0, output: '1' }).run);
  // Takes the first measurement, without which the zoom would be 1 and the bounds all zero. Width
  // is 1016 − 2 × 8 = 1000, zoom 1000 / 800 = 1.25, height 640 × 1.25 = 800, and y is 50 + 838 − 8
  // − 800 = 80.
  await calls.windowHandle(window);
  expect(calls.zoomFactor(window)).toBe(1.25);
  expect(calls.contentBounds(window)).toEqual({ x: 108, y: 80, width: 1000, height: 800 });

  const onChanged = vi.fn();
  const off = calls.onChanged(window, onChanged);
  const changesAfter = async (change: () => void) => {
    // The first check reports a change, since the remembered state starts empty. Waiting and then
    // clearing the mock leaves just the calls that the change causes.
    await vi.advanceTimersByTimeAsync(300);
    onChanged.mockClear();
    change();
    await vi.advanceTimersByTimeAsync(300);
    return onChanged.mock.calls.length;
  };
  expect(await changesAfter(() => {})).toBe(0);
  expect(await changesAfter(() => place.splice(0, 1, 300))).toBe(1);
  expect(calls.contentBounds(window).x).toBe(308);
  expect(await changesAfter(() => Object.assign(window, { minimized: true }))).toBe(1);
  off();
  expect(await changesAfter(() => place.splice(0, 1, 500))).toBe(0);
});
