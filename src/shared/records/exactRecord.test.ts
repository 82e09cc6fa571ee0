import { expect, it } from 'vitest';
import { z } from 'zod';
import { codedError } from '../errors/codedError.ts';
import { readReceipt } from './exactRecord.ts';
import { canonicalTime, uuid } from './shapes.ts';

const ID = '3f2c8a52-8d5e-4b1a-9c3d-0123456789ab';
const receipt = z.strictObject({ requestId: uuid, replayed: z.boolean(), at: canonicalTime });
const good = { requestId: ID, replayed: false, at: '2026-02-03T04:05:06.789Z' };
const read = (answer: unknown) =>
  readReceipt(receipt, answer, { requestId: ID }, () => codedError('thing_receipt_invalid'));

it('accepts a response with the exact structure and freezes it', () => {
  expect(read(good)).toEqual(good);
  expect(Object.isFrozen(read(good))).toBe(true);
});

it.each([
  ['an unknown key', { ...good, more: 1 }],
  ['a missing key', { requestId: ID, replayed: false }],
  ['a string instead of a boolean', { ...good, replayed: 'false' }],
  ['a time without milliseconds', { ...good, at: '2026-02-03T04:05:06Z' }],
  ['a time that does not exist', { ...good, at: '2026-02-30T04:05:06.789Z' }],
  ['an id in upper case', { ...good, requestId: ID.toUpperCase() }],
  ['the response to another request', { ...good, requestId: `${ID.slice(0, -1)}c` }],
  ['a list', [good]],
  ['nothing', null],
])('rejects %s', (_case, answer) => {
  expect(() => read(answer)).toThrow('thing_receipt_invalid');
});
