import { expect, test } from 'vitest';
import { createItemList } from './itemList.ts';

function setUp(total = 5_000) {
  const answers: (() => void)[] = [];
  const asked: number[] = [];
  const state = { total, isBroken: false };
  const invoke = async (
    _channel: string,
    { search = '', limit, offset }: { search?: string; limit: number; offset: number },
  ) => {
    asked.push(offset);
    if (search === 'slow') await new Promise<void>((resolve) => answers.push(resolve));
    if (state.isBroken) throw new Error('closed');
    const length = Math.max(0, Math.min(limit, state.total - offset));
    return {
      total: state.total,
      offset,
      items: Array.from({ length }, (_, at) => ({ id: `${search}${offset + at}` })),
    };
  };
  return { list: createItemList({ invoke: invoke as never }), asked, state, answers };
}

const settled = () => new Promise((resolve) => setTimeout(resolve));

test('loads visible items once, and reloads only visible items after a change', async () => {
  const { list, asked, state } = setUp();
  await list.show({});
  list.see(0, 40);
  list.see(2_390, 2_410);
  await settled();
  expect(asked).toEqual([0, 2_280, 2_400]);
  expect(list.store.getState().items.get(2_405)?.id).toBe('2405');
  list.see(2_390, 2_410);
  state.total = 4_999;
  await list.reload();
  expect(asked).toEqual([0, 2_280, 2_400, 2_280, 2_400]);
  expect([list.store.getState().total, list.store.getState().items.has(0)]).toEqual([4_999, false]);
});

test('loads the items that were jumped over when a range is selected', async () => {
  const { list, state } = setUp();
  await list.show({});
  list.see(600, 640);
  await settled();
  const range = await list.loadRange(100, 610);
  expect([range.length, range[0]?.id, range[300]?.id, range.at(-1)?.id]).toEqual([511, '100', '400', '610']);
  state.isBroken = true;
  expect(await list.loadRange(100, 2_000)).toEqual([]);
});

test('ignores an answer that arrives after a newer request', async () => {
  const { list, answers } = setUp(3);
  const slow = list.show({ search: 'slow' });
  await list.show({ search: 'sofa' });
  for (const answer of answers) answer();
  await slow;
  expect(list.store.getState().items.get(0)?.id).toBe('sofa0');
});

test('loads the visible items if the user scrolled during a reload', async () => {
  const { list, answers } = setUp();
  const shown = list.show({ search: 'slow' });
  list.see(2_400, 2_420);
  for (const answer of answers) answer();
  await shown;
  answers.at(-1)?.();
  await settled();
  expect(list.store.getState().items.get(2_405)?.id).toBe('slow2405');
});

test('can reload a list after a failure', async () => {
  const { list, state } = setUp(3);
  state.isBroken = true;
  await list.show({});
  expect(list.store.getState().status).toBe('failed');
  state.isBroken = false;
  await list.reload();
  expect(list.store.getState()).toMatchObject({ status: 'ready', total: 3 });
});
