/*
 * Tests the masking of single lines with a table of inputs and results, and the log writer with a
 * real temporary folder. The writer test is one sequence in which each step builds on the files
 * left by the step before: a first line, a rotation, then a failed write that ends all file
 * output. Its console throws at every info call, which must not keep a line out of the file.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { expect, it, vi } from 'vitest';
import { createUpdateLogFile, sanitizeUpdateLogLine } from './desktopUpdateLogFile.ts';

const windows = 'C:\\Users\\designer';

it.each([
  [windows, 'C:\\Users\\designer\\AppData', '~\\AppData'],
  [windows, 'c:/users/DESIGNER/AppData', '~/AppData'],
  [windows, '"C:\\\\Users\\\\designer\\\\AppData"', '"~\\\\AppData"'],
  ['/Users/designer', 'at /Users/designer/Library', 'at /~/Library'],
  ['/a', '/a/b', '/a/b'],
  ['', 'GET https://x.example/a?sig=1&b=2#end "HTTP://y?z"', 'GET https://x.example/a?…#end "HTTP://y?…"'],
  ['', 'Authorization: Bearer abc.def, next', 'Authorization: [redacted], next'],
  ['', '{"password": "a b","api_key":"k"}', '{"password": "[redacted] b","api_key":"[redacted]"}'],
  ['', 'the tokens: none', 'the tokens: none'],
  ['', 'one\r\n  two \n', 'one | two | '],
  ['', 'x'.repeat(2500), `${'x'.repeat(2000)}…`],
])('with the home folder %j, %j is written as %j', (homeDirectory, text, expected) => {
  // "/a" stays unmasked because home folders shorter than three characters are ignored.
  expect(sanitizeUpdateLogLine(text, { homeDirectory })).toBe(expected);
});

it('writes masked lines, rotates files, and stops writing after one failure', () => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tarvexbrd-update-'));
  const logs = path.join(folder, 'logs');
  const info = vi.fn(() => {
    throw new Error('console gone');
  });
  const log = createUpdateLogFile({ getDirectory: () => logs, console: { info }, now: () => new Date(0) });
  const circular: Record<string, unknown> = {};
  circular.self = circular;
  // JSON.stringify throws on the circular object, so it is written as "[object Object]".
  log.info('found', { version: '2.0' }, new TypeError('odd'), circular);
  expect(fs.readFileSync(path.join(logs, 'desktop-update.log'), 'utf8')).toBe(
    '1970-01-01T00:00:00.000Z INFO found {"version":"2.0"} TypeError: odd [object Object]\n',
  );
  // Fill the file beyond its limit of 1 MiB, so that the next line starts a new one.
  fs.appendFileSync(path.join(logs, 'desktop-update.log'), Buffer.alloc(1024 * 1024));
  log.warn('next');
  expect(fs.readdirSync(logs).sort()).toEqual(['desktop-update.1.log', 'desktop-update.log']);

  fs.rmSync(logs, { recursive: true });
  // A file in place of the folder makes the next write fail.
  fs.writeFileSync(logs, 'in the way');
  log.info('lost');
  // Writing would be possible again now, so the absent folder below shows that the log stayed off.
  fs.rmSync(logs);
  log.info('told to the console only');
  // The calls are "found", "lost" and the last line; "next" went to warn, which this console
  // lacks.
  expect(info).toHaveBeenCalledTimes(3);
  expect(fs.existsSync(logs)).toBe(false);
  fs.rmSync(folder, { recursive: true });
});
