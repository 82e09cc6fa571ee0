import { readFileSync } from 'node:fs';
import { DatabaseSync } from 'node:sqlite';
import { expect, it } from 'vitest';
import { z } from 'zod';
import { codedError } from '../../shared/errors/codedError.ts';
import { errorTextForPage } from './channelFailures.ts';
import { createAppChannels } from './channels.ts';

const raise = (error: unknown) => () => {
  throw error;
};

it.each<[string, (argument: never) => unknown, { message: string; code?: string }]>([
  ['a missing argument', ({ id }: { id: string }) => id, { message: 'library_request_failed' }],
  ['SQL', () => new DatabaseSync(':memory:').exec('select x from y'), { message: 'library_request_failed' }],
  ['a failed check', () => z.string().parse(5), { message: 'library_request_failed' }],
  [
    'a refusal of the hosted database',
    raise({ message: 'permission denied for table boards', code: '42501' }),
    { message: 'library_request_failed' },
  ],
  [
    'a refusal by a procedure',
    raise({ message: 'board_not_found', code: 'P0001' }),
    { message: 'board_not_found', code: 'board_not_found' },
  ],
  ['a path', () => readFileSync('/no/such/secret'), { message: 'ENOENT', code: 'ENOENT' }],
  ['a lost network', raise(new TypeError('fetch failed')), { message: 'network_unavailable' }],
  [
    'a code with a message',
    raise(codedError('storage_full', { message: 'The storage is full.' })),
    { message: 'The storage is full.', code: 'storage_full' },
  ],
  ['a message of the program', raise(new Error('missing boardId')), { message: 'missing boardId' }],
])('rejects a call with an error code that the page can use, after %s', async (_cause, handler, expected) => {
  let called: (event: never, argument: null) => Promise<unknown> = async () => null;
  const registry = { handle: (_channel: string, given: typeof called) => (called = given) };
  createAppChannels(registry as never).handle('library:rename-item', handler as never);
  await expect(called({} as never, null)).rejects.toMatchObject(expected);
});

it('answers with the code of an error, by which the page recognizes a lost connection', () => {
  const error = codedError('write_lease_uncertain', { message: 'Retry with the same write ID.' });
  expect(errorTextForPage(error, 'pages_request_failed')).toBe('write_lease_uncertain');
});
