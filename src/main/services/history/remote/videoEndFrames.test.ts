/*
 * Checks which history entries get their missing end frame back and which are left alone without
 * asking the server. A fake lookup takes the server's place, answers every question with the same
 * asset and counts the calls, so each test can see both the resulting entry and the number of
 * requests.
 */
import { expect, it, vi } from 'vitest';
import { recoverVideoHistoryEndFrame } from './videoEndFrames.ts';

const userId = '0b9f5a52-6d0f-4c3e-9d5e-2f1f0a6f7c11';
const recover = async (entry: object, more: object = {}) => {
  const findEndAssetId = vi.fn(async () => 'end');
  const result = await recoverVideoHistoryEndFrame({ id: 'hist_1', ...entry }, { userId, findEndAssetId, ...more });
  return { ...result, asked: findEndAssetId.mock.calls.length };
};

it('restores the end frame of a start-and-end video', async () => {
  // The type and the mode are spelled irregularly on purpose, so that the test also covers their
  // normalization.
  const entry = { type: ' video ', options: { sourceMode: 'START_END' }, connectedNodes: [{ role: 'source' }] };
  expect(await recover(entry)).toMatchObject({
    recovered: true,
    entry: {
      endAssetId: 'end',
      options: { sourceMode: 'start-end', sourceContract: { endAssetId: 'end' } },
      connectedNodes: [{ role: 'source' }, { role: 'end', assetId: 'end' }],
    },
  });
});

// The columns are the description, the entry, additional options and the expected number of
// requests.
it.each<[string, object, object, number]>([
  ['another kind of result', { type: 'IMG2IMG', options: { sourceMode: 'start-end' } }, {}, 0],
  ['a video from its start alone', { type: 'VIDEO', options: { sourceMode: 'start-only' } }, {}, 0],
  [
    'a video that names its end frame',
    { type: 'VIDEO', options: { sourceMode: 'start-end' }, connectedNodes: [{ role: 'End_Frame', assetId: 'e' }] },
    {},
    0,
  ],
  ['a video of unknown mode', { type: 'VIDEO' }, {}, 0],
  ['a video of unknown mode for the detail view', { type: 'VIDEO' }, { allowUnknownSourceMode: true }, 1],
])('sends a request for %s only if a frame can be missing', async (_case, entry, options, asked) => {
  expect(await recover(entry, options)).toMatchObject({ asked });
});
