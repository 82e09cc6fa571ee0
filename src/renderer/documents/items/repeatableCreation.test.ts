import { expect, it } from 'vitest';
import { codedError } from '../../../shared/errors/codedError.ts';
import { createRepeatableCreation } from './repeatableCreation.ts';

/** A server whose first answer gets lost. */
function setUp() {
  const created = new Set<string>();
  const changed = new Set<string>();
  const listed = new Set<string>();
  const create = createRepeatableCreation('page', (id) => listed.has(id));
  let isLost = true;
  const press = (request = { boardId: 'b' }) =>
    create(request, async (id) => {
      if (changed.has(id)) throw codedError('page_already_exists');
      created.add(id);
      if (isLost) {
        isLost = false;
        throw new Error('offline');
      }
      return id;
    });
  return { created, changed, listed, press };
}

it('creates one document when the first answer was lost, and another one after that', async () => {
  const { created, press } = setUp();
  await expect(press()).rejects.toThrow('offline');
  await press();
  expect(created.size).toBe(1);
  await press();
  expect(created.size).toBe(2);
});

it.each(['changed', 'listed'] as const)('creates a new document if the first one is %s by now', async (state) => {
  const server = setUp();
  await expect(server.press()).rejects.toThrow('offline');
  const [first = ''] = server.created;
  server[state].add(first);
  expect(await server.press()).not.toBe(first);
});

it('never gives two documents the same id', async () => {
  const { press } = setUp();
  await expect(press()).rejects.toThrow('offline');
  const ids = await Promise.all([press(), press(), press({ boardId: 'c' })]);
  expect(new Set(ids).size).toBe(3);
});
