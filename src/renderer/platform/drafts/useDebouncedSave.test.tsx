// @vitest-environment jsdom
import { act, useEffect } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { windowClose } from '../closing/index.ts';
import { useDebouncedSave } from './useDebouncedSave.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const saved: string[] = [];

function Editor({ id, text }: { id: string; text: string }) {
  const schedule = useDebouncedSave(id, 600);
  useEffect(() => schedule(async () => void saved.push(`${id}: ${text}`)), [schedule, id, text]);
  return null;
}

it.each([
  ['the user pauses', async () => void (await vi.advanceTimersByTimeAsync(600)), ['a: new']],
  ['the window closes', () => windowClose.flush(), ['a: new']],
  ['the user leaves the page', async () => root.render(null), ['a: new']],
  ['the user opens another document', async () => root.render(<Editor id="b" text="other" />), ['a: new']],
])('saves only the last change, when %s', async (_, leave, expected) => {
  vi.useFakeTimers();
  await act(async () => root.render(<Editor id="a" text="old" />));
  await act(async () => root.render(<Editor id="a" text="new" />));
  expect(saved).toEqual([]);
  await act(leave);
  expect(saved.splice(0)).toEqual(expected);
  await act(async () => root.render(null));
  saved.length = 0;
});

it('saves also while the user types without a pause', async () => {
  vi.useFakeTimers();
  for (let letter = 0; letter < 6; letter += 1) {
    await act(async () => root.render(<Editor id="a" text={String(letter)} />));
    await vi.advanceTimersByTimeAsync(500);
  }
  expect(saved.splice(0)).toEqual(['a: 3']);
  await act(async () => root.render(null));
  saved.length = 0;
});

function SlowEditor({ save }: { save: Promise<void> }) {
  const schedule = useDebouncedSave('a', 600);
  useEffect(() => schedule(() => save), [schedule, save]);
  return null;
}

it('waits for a save that is still running when the window closes', async () => {
  vi.useFakeTimers();
  const { promise, resolve } = Promise.withResolvers<void>();
  await act(async () => root.render(<SlowEditor save={promise} />));
  await vi.advanceTimersByTimeAsync(600);
  let isClosed = false;
  const closing = windowClose.flush().then(() => {
    isClosed = true;
  });
  await vi.advanceTimersByTimeAsync(100);
  expect(isClosed).toBe(false);
  resolve();
  await closing;
  await act(async () => root.render(null));
});

const root = createRoot(document.body);
