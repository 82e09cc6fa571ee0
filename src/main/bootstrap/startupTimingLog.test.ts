/*
 * Checks the timing log against a real temporary folder, with fake timers for the delayed write
 * and a list of prepared clock values. The first test follows one log from its first mark to the
 * written line. The second covers a full file and a folder that cannot be written to.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createStartupTimingLog } from './startupTimingLog.ts';

let folder: string;
const file = (name = 'startup-timing.log') => path.join(folder, 'logs', name);

beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tarvexbrd-timing-'));
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  fs.rmSync(folder, { recursive: true, force: true });
});

function createLog(times: number[]) {
  return createStartupTimingLog({
    getDirectory: () => path.join(folder, 'logs'),
    appVersion: '1.2.3',
    platform: 'linux',
    // The log reads the clock only for a mark that it accepts, so refused marks use up no value:
    // 10.4 becomes 10 for initStart, 20.6 becomes 21 for homeListReady, and 30 is left over.
    clock: () => times.shift() ?? 0,
    now: () => new Date(0),
  });
}

it('writes the first time of every known step in one line, once', () => {
  const log = createLog([10.4, 20.6, 30]);
  expect([log.mark('initStart'), log.mark('initStart'), log.markFromRenderer('initStart')]).toEqual([
    true,
    false,
    false,
  ]);
  expect([log.markFromRenderer('homeListReady'), log.mark('homeListReady' as never)]).toEqual([true, false]);
  log.setUiState('hacked');
  log.setUiState('login');
  log.scheduleFlush();
  vi.advanceTimersByTime(59_999);
  expect(fs.existsSync(file())).toBe(false);
  vi.advanceTimersByTime(1);
  // The timer has already written the line at 60,000 ms, so a later flush or mark changes nothing.
  expect([log.flush('quit'), log.mark('dbOpen')]).toEqual([false, false]);
  expect(fs.readFileSync(file(), 'utf8')).toBe(
    '{"at":"1970-01-01T00:00:00.000Z","v":1,"app":"1.2.3","packaged":false,"platform":"linux","end":"timer",' +
      '"uiState":"login","ms":{"initStart":10,"homeListReady":21}}\n',
  );
});

it('rotates a full file, and never throws when it cannot write', () => {
  fs.mkdirSync(path.dirname(file()));
  fs.writeFileSync(file(), 'x'.repeat(256 * 1024));
  expect(createLog([]).flush('quit')).toBe(true);
  expect(fs.statSync(file('startup-timing.1.log')).size).toBe(256 * 1024);
  expect(JSON.parse(fs.readFileSync(file(), 'utf8'))).toMatchObject({ end: 'quit', ms: {}, uiState: null });
  fs.rmSync(path.dirname(file()), { recursive: true });
  // A plain file now stands where the log folder belongs, so the write fails and flush answers
  // false instead of throwing.
  fs.writeFileSync(path.dirname(file()), 'in the way');
  expect(createLog([]).flush('quit')).toBe(false);
});
