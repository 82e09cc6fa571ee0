// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { windowClose } from '../../platform/closing/index.ts';
import type { Drafts } from '../../platform/drafts/drafts.ts';
import { persistComments, unsentDraftName } from './persistComments.ts';

function createComputer() {
  const disk = new Map<string, unknown>();
  const of = (key: string) => ({
    read: async () => disk.get(key) ?? null,
    write: async (words: unknown) => disk.set(key, words) === disk,
    remove: async () => void disk.delete(key),
  });
  return function openWindow() {
    type Written = {
      words: string;
      photos?: { assetId: string | null }[];
      ids?: { threadId: string; commentId: string };
    };
    const store = createStore<Readonly<Record<string, Written & { sending?: Written[] }>>>(() => ({}));
    const restoreComment = persistComments(store, { of } as Pick<Drafts, 'of'>);
    return { store, restoreComment, restore: async (key: string) => (await restoreComment(key)).words };
  };
}

test('restores an unsent comment in the next window, but not a sent one', async () => {
  const openWindow = createComputer();
  const { store } = openWindow();
  store.setState({ reply: { words: 'Oak floor' }, sent: { words: 'White walls' } });
  // Sending this new comment has failed, and the user has begun the next one.
  store.setState({ [unsentDraftName('board', 'thread')]: { words: 'Too dark' }, board: { words: 'Lamp?' } });
  await windowClose.flush();
  store.setState({ sent: { words: '' } });
  await windowClose.flush();

  const { restore } = openWindow();
  expect(await Promise.all(['reply', 'sent', 'reply', 'board'].map(restore))).toEqual([
    'Oak floor',
    '',
    '',
    'Too dark\n\nLamp?',
  ]);
});

test('keeps the comment of an earlier window when another one is moved to its text field', async () => {
  const openWindow = createComputer();
  openWindow().store.setState({ board: { words: 'Lamp?' } });
  await windowClose.flush();
  const { store, restore } = openWindow();
  store.setState({ board: { words: 'Too dark' } });
  await windowClose.flush();
  expect(await openWindow().restore('board')).toBe('Lamp?\n\nToo dark');
  expect(await restore('board')).toBe('Lamp?');
});

test('restores the photos of an unsent comment whose upload was complete', async () => {
  const openWindow = createComputer();
  openWindow().store.setState({ reply: { words: '', photos: [{ assetId: 'hall' }, { assetId: null }] } });
  await windowClose.flush();
  expect(await openWindow().restoreComment('reply')).toMatchObject({ words: '', assetIds: ['hall'] });
});

test('restores the ids of a single comment, because the server may have it after all', async () => {
  const openWindow = createComputer();
  const ids = { threadId: 't', commentId: 'c' };
  const comment = { words: 'Oak floor', ids };
  const { store } = openWindow();
  store.setState({
    single: { words: '', sending: [comment] },
    several: { words: 'Lamp?', sending: [comment] },
    // The next comment has only a photo that is still uploading, so it can't be restored.
    uploading: { words: '', photos: [{ assetId: null }], sending: [comment] },
  });
  vi.useFakeTimers();
  const closed = windowClose.flush();
  await vi.advanceTimersByTimeAsync(10_000);
  await closed;
  vi.useRealTimers();
  const { restoreComment } = openWindow();
  expect((await restoreComment('single')).ids).toEqual(ids);
  expect((await restoreComment('several')).ids).toBeNull();
  expect((await restoreComment('uploading')).ids).toEqual(ids);
});

test('restores a comment if the window closes before the server has answered', async () => {
  vi.useFakeTimers();
  const openWindow = createComputer();
  const { store } = openWindow();
  store.setState({ sent: { words: 'Oak floor' }, unanswered: { words: 'White walls' } });
  store.setState({
    sent: { words: '', sending: [{ words: 'Oak floor' }] },
    unanswered: { words: 'Lamp?', sending: [{ words: 'White walls' }] },
  });
  const closed = windowClose.flush();
  store.setState({ sent: { words: '', sending: [] } });
  await vi.advanceTimersByTimeAsync(10_000);
  await closed;
  vi.useRealTimers();

  const { restore } = openWindow();
  expect(await Promise.all(['sent', 'unanswered'].map(restore))).toEqual(['', 'White walls\n\nLamp?']);
});
