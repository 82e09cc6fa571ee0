// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { windowClose } from '../../platform/closing/index.ts';
import type { Drafts } from '../../platform/drafts/drafts.ts';
import { persistComments, unsentDraftName } from './persistComments.ts';

test('restores an unsent comment in the next window, but not a sent one', async () => {
  const disk = new Map<string, unknown>();
  const of = (key: string) => ({
    read: async () => disk.get(key) ?? null,
    write: async (words: unknown) => disk.set(key, words) === disk,
    remove: async () => void disk.delete(key),
  });
  const openWindow = () => {
    const store = createStore<Readonly<Record<string, { words: string }>>>(() => ({}));
    return { store, restore: persistComments(store, { of } as Pick<Drafts, 'of'>) };
  };
  const { store } = openWindow();
  store.setState({ reply: { words: 'Oak floor' }, sent: { words: 'White walls' } });
  // Sending this new comment has failed, and the user has begun the next one.
  store.setState({ [unsentDraftName('board', 'thread')]: { words: 'Too dark' }, board: { words: 'Lamp?' } });
  await windowClose.flush();
  store.setState({ sent: { words: '' } });
  await windowClose.flush();

  const { restore } = openWindow();
  const restored = await Promise.all(['reply', 'sent', 'reply', 'board'].map(restore));
  expect(restored).toEqual(['Oak floor', '', '', 'Too dark\n\nLamp?']);
});
