// @vitest-environment jsdom
import { act, createElement } from 'react';
import { expect, test, vi } from 'vitest';
import { openTestScreen } from '../../ui/testScreen.ts';
import { type Opening, tokenOfPath, useOpening } from './opening.ts';

/**
 * 41 letters plus "-" and "_" make 43 characters, the length that `tokenOfPath` cuts out, and
 * cover both characters of its pattern that a word lacks.
 */
const token = `${'a'.repeat(41)}-_`;

// `URL` percent-encodes the Korean particle, so the 43 matched characters end right before a "%".
// Text with fewer than 43 is returned whole, as "abc" shows.
test.each([
  ['the address alone', `/v/${token}`, token],
  ['an address with a Korean particle', new URL(`http://pages/g/${token}에서`).pathname, token],
  ['an incomplete address', '/v/abc', 'abc'],
  ['no token', '/v', ''],
])('reads the token from %s', (_case, path, expected) => {
  expect(tokenOfPath(path)).toBe(expected);
});

/**
 * Passes the hook's result out on each render, so that the test calls the latest `open`.
 */
function Door({ show }: { show: (opening: Opening) => void }) {
  show(useOpening(token));
  return null;
}

test('sends the answers again if the board was full, but not after a wrong password', async () => {
  const answers = [
    { status: 'asks', questions: ['name', 'password'], problem: null },
    { status: 'closed', reason: 'full' },
    { status: 'asks', questions: ['name', 'password'], problem: 'password' },
    { status: 'closed', reason: 'full' },
  ];
  // Each request takes the next answer from the list, so the order of the answers is the order of
  // the calls.
  const send = vi.fn(async (_path: string, _request: RequestInit) => Response.json(answers.shift()));
  vi.stubGlobal('fetch', send);
  let opening: Opening | undefined;
  const show = (next: Opening) => {
    opening = next;
  };
  const { close } = await openTestScreen(createElement(Door, { show }));
  const given = { name: '준호', password: '1234' };
  await act(async () => opening?.open(given));
  await act(async () => opening?.open());
  await act(async () => opening?.open());
  const sent = send.mock.calls.map(([, { body }]) => JSON.parse(String(body)));
  // The first request is the one on mounting. The third repeats the answers, because "closed" kept
  // them. The fourth has only the token, because "asks" cleared them.
  expect(sent).toEqual([{ token }, { token, ...given }, { token, ...given }, { token }]);
  close();
  vi.unstubAllGlobals();
});
