import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { z } from 'zod';
import { canonicalTime, uuid } from '../../shared/records/shapes.ts';
import { createLeaseRecoveryJournal, type LeaseJournalCodes } from './leaseRecoveryJournal.ts';

const USER = '11111111-1111-4111-8111-111111111111';
const WRITE = '22222222-2222-4222-8222-222222222222';
const common = { userId: uuid, writeId: uuid, createdAt: canonicalTime };
const record = z.discriminatedUnion('state', [
  z.strictObject({ state: z.literal('prepared'), ...common }),
  z.strictObject({ state: z.literal('acquired'), ...common, capability: z.string() }),
  z.strictObject({ state: z.literal('releasing'), ...common, capability: z.string(), reason: z.string() }),
]);
const codes: LeaseJournalCodes = {
  baseInvalid: 'base_invalid',
  invalid: 'invalid',
  directoryUnsafe: 'directory_unsafe',
  userInvalid: 'user_invalid',
  pathInvalid: 'path_invalid',
  fileUnsafe: 'file_unsafe',
  corrupt: 'corrupt',
  conflict: 'conflict',
  transitionInvalid: 'transition_invalid',
};
const kind = {
  folderName: 'recovery',
  record,
  identityKeys: ['userId', 'writeId', 'createdAt'],
  grantKeys: ['capability'],
  codes,
};

let userDataDir: string;
const journal = () => createLeaseRecoveryJournal(kind, { userDataDir });
const userFile = (name: string) => path.join(userDataDir, 'recovery', USER, name);

const identity = { userId: USER, writeId: WRITE, createdAt: '2026-01-02T03:04:05.678Z' };
const prepared = { state: 'prepared' as const, ...identity };
const acquired = { state: 'acquired' as const, ...identity, capability: 'c' };
const releasing = { state: 'releasing' as const, ...identity, capability: 'c', reason: 'completed' };

beforeEach(() => {
  userDataDir = fs.mkdtempSync(path.join(os.tmpdir(), 'tarvexbrd-journal-'));
});
afterEach(() => fs.rmSync(userDataDir, { recursive: true, force: true }));

it('moves a write through all states and keeps only one private file', async () => {
  expect(await journal().list(USER)).toEqual([]);
  expect(fs.readdirSync(userDataDir)).toEqual([]);
  await journal().createPrepared(prepared);
  await journal().promoteAcquired(acquired);
  expect(await journal().createPrepared(prepared)).toEqual(acquired);
  expect(await Promise.all([journal().markReleasing(releasing), journal().markReleasing(releasing)])).toEqual([
    releasing,
    releasing,
  ]);
  expect(fs.readdirSync(userFile(''))).toEqual([`${WRITE}.releasing.json`]);
  expect(fs.statSync(userFile(`${WRITE}.releasing.json`)).mode & 0o777).toBe(0o600);
  expect(fs.statSync(path.join(userDataDir, 'recovery', USER)).mode & 0o777).toBe(0o700);
  expect(await journal().list(USER)).toEqual([releasing]);
  expect(await journal().remove(USER, WRITE)).toBe(true);
  expect(await journal().remove(USER, WRITE)).toBe(false);
});

it('rejects state changes that contradict the history of the write', async () => {
  await expect(journal().promoteAcquired(acquired)).rejects.toThrow('transition_invalid');
  await expect(journal().createPrepared(acquired)).rejects.toThrow('invalid');
  await journal().createPrepared(prepared);
  await expect(journal().markReleasing(releasing)).rejects.toThrow('transition_invalid');
  await journal().promoteAcquired(acquired);
  await expect(journal().promoteAcquired({ ...acquired, capability: 'other' })).rejects.toThrow('conflict');
  await journal().markReleasing(releasing);
  await expect(journal().markReleasing({ ...releasing, reason: 'failed' })).rejects.toThrow('conflict');
  expect(await journal().list(USER)).toEqual([releasing]);
});

it('reads the more advanced of two files left by a crash and deletes the other', async () => {
  fs.mkdirSync(userFile(''), { recursive: true });
  fs.writeFileSync(userFile(`${WRITE}.prepared.json`), JSON.stringify(prepared));
  fs.writeFileSync(userFile(`${WRITE}.acquired.json`), JSON.stringify(acquired));
  fs.writeFileSync(userFile(`.${WRITE}.releasing.0a.tmp`), '{"sta');
  expect(await journal().list(USER)).toEqual([acquired]);
  await journal().promoteAcquired(acquired);
  expect(fs.readdirSync(userFile(''))).toEqual([`${WRITE}.acquired.json`]);
});

describe('a folder that another program changed', () => {
  const write = (content: unknown) => fs.writeFileSync(userFile(`${WRITE}.acquired.json`), JSON.stringify(content));
  it.each<[string, () => void]>([
    ['an unknown key', () => write({ ...acquired, more: 1 })],
    ['a contradictory history', () => write({ ...acquired, createdAt: '2026-01-02T03:04:05.679Z' })],
    ['a symbolic link', () => fs.symlinkSync('/etc/passwd', userFile(`${WRITE}.acquired.json`))],
  ])('never blocks the other writes: %s', async (_case, touch) => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    await journal().createPrepared(prepared);
    touch();
    const other = { ...prepared, writeId: '33333333-3333-4333-8333-333333333333' };
    await journal().createPrepared(other);
    for (const _again of [1, 2]) expect(await journal().list(USER)).toEqual([other]);
  });

  it('is refused behind a symbolic link', async () => {
    await journal().createPrepared(prepared);
    fs.renameSync(userFile(''), `${userDataDir}/elsewhere`);
    fs.symlinkSync(`${userDataDir}/elsewhere`, path.join(userDataDir, 'recovery', USER));
    await expect(journal().list(USER)).rejects.toThrow('directory_unsafe');
  });
});

it('accepts only one absolute, resolved folder', () => {
  for (const place of [{}, { baseDir: '/a', userDataDir: '/a' }, { baseDir: 'a' }, { baseDir: '/a/../b' }]) {
    expect(() => createLeaseRecoveryJournal(kind, place)).toThrow('base_invalid');
  }
});
