/*
 * Exercises the durable file helpers on a real temporary folder that is created anew for each
 * test, because links, modes and renames are what matter here.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { durableFiles as files } from './durableFiles.ts';

let folder: string;
const at = (name: string): string => path.join(folder, name);

beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tarvexbrd-durable-'));
});
afterEach(() => fs.rmSync(folder, { recursive: true, force: true }));

it('publishOnce keeps the first file, replace the last, and neither leaves staging files', async () => {
  // Both calls race to link their own staging file to the same name. Either may win, so the test
  // reads the winner's content afterwards instead of assuming '1'.
  expect(await Promise.all([files.publishOnce(at('a.json'), '1'), files.publishOnce(at('a.json'), '2')])).toContain(
    false,
  );
  const first = fs.readFileSync(at('a.json'), 'utf8');
  expect(await files.publishOnce(at('a.json'), '3')).toBe(false);
  expect(fs.readFileSync(at('a.json'), 'utf8')).toBe(first);
  await files.replace(at('a.json'), 'new');
  expect(fs.readFileSync(at('a.json'), 'utf8')).toBe('new');
  expect(fs.readdirSync(folder)).toEqual(['a.json']);
  expect(fs.statSync(at('a.json')).mode & 0o777).toBe(0o600);
});

it('reads only regular files up to the size limit and rejects paths outside the folder', async () => {
  // The file has 11 bytes, one more than the limit of 10 below.
  fs.writeFileSync(at('big'), 'x'.repeat(11));
  fs.symlinkSync(at('big'), at('link'));
  expect(await files.read(at('none'), { unsafe: 'unsafe' })).toBeNull();
  for (const name of ['big', 'link', '.']) {
    await expect(files.read(at(name), { unsafe: 'unsafe', maxBytes: 10 })).rejects.toMatchObject({ code: 'unsafe' });
  }
  // `..` is refused too: its joined path is the parent folder, whose own parent isn't `folder`.
  for (const name of ['../x', 'a/b', '..']) expect(() => files.childPath(folder, name, 'invalid')).toThrow('invalid');
});
