/*
 * Drives the console copy through a normal write, a rotation and a failing write, using a fake
 * console and a real temporary folder.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { expect, it, vi } from 'vitest';
import { copyConsoleToFile } from './consoleLogFile.ts';

it('copies masked console output into rotating files, and never throws', () => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tarvexbrd-console-'));
  const logs = path.join(folder, 'logs');
  const file = path.join(logs, 'main.log');
  const print = vi.fn();
  const target = { debug: print, log: print, info: print, warn: print, error: print };
  // The fixed clock makes the time stamp in the expected line predictable.
  copyConsoleToFile({ getDirectory: () => logs, target, now: () => new Date(0) });

  target.warn('[auth] %s failed:', 'refresh', { authorization: 'Bearer abc.def' });
  expect(fs.readFileSync(file, 'utf8')).toBe(
    "1970-01-01T00:00:00.000Z WARN [auth] refresh failed: { authorization: 'Bearer ***' }\n",
  );
  // Fills the file past its 5 MiB limit, so the next entry goes into a new main.log.
  fs.appendFileSync(file, Buffer.alloc(5 * 1024 * 1024));
  target.error(new Error('next'));
  expect(fs.readdirSync(logs).sort()).toEqual(['main.1.log', 'main.log']);
  expect(fs.readFileSync(file, 'utf8')).toMatch(/ERROR Error: next\n {4}at /);

  // A file in place of the log folder makes the next write fail; the console must still print.
  fs.rmSync(logs, { recursive: true });
  fs.writeFileSync(logs, 'in the way');
  target.log('on the console only');
  expect(print).toHaveBeenLastCalledWith('on the console only');
  fs.rmSync(folder, { recursive: true });
});
