// @vitest-environment jsdom
import { MantineProvider } from '@mantine/core';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { BoardReviewThread } from '../../../shared/channels/boardReview.ts';
import type { BoardAssets } from '../../board/assets/boardAssets.ts';
import { followKeyboard } from '../../ui/workArea.ts';
import type { NewReviewComment } from './boardReview.ts';
import { CommentComposer, followArrivedDrafts, moveDraft, type SentComment } from './CommentComposer.tsx';

/**
 * Vitest moves `vi.mock` above the imports, so a promise that a mock uses has to be hoisted, too.
 */
const upload = vi.hoisted(() => Promise.withResolvers<{ assetId: string }>());
vi.mock('../../project/pictures/reviewPhotos.ts', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  // Reads the promise at each call. A test that assigns `upload.promise` before it chooses a photo
  // therefore controls that upload alone.
  uploadReviewPhoto: () => upload.promise,
}));
const photoId = 'a'.repeat(64);
// Without real persistence, drafts pass between composers only through the store in
// `CommentComposer.tsx`. All tests here share it, so a draft that one test leaves behind is still
// there for a later test that uses the same name.
vi.mock('./persistComments.ts', () => ({ persistComments: () => async () => '' }));
// jsdom has no object URLs, but the composer creates one for each preview.
Object.assign(URL, { createObjectURL: () => 'blob:photo', revokeObjectURL() {} });
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));

/**
 * Renders a composer for the draft `name`. The test plays the server: `answers[i]` settles the
 * i-th `onSend` with its outcome, while `sent` collects what the uploads yield. Opening a second
 * composer doesn't close the first one.
 */
async function openComposer(name: string) {
  const answers: ((outcome: boolean | string) => void)[] = [];
  const sent: (NewReviewComment | null)[] = [];
  const onSend = ({ untilUploaded }: SentComment) => {
    // Doesn't wait for the answer, so a test can look at the sent comment while the server is
    // still silent. An entry is null if a photo failed.
    void untilUploaded().then((comment) => sent.push(comment));
    return new Promise<boolean | string>((resolve) => answers.push(resolve));
  };
  const screen = document.createElement('div');
  const composer = <CommentComposer userId="u" assets={{} as BoardAssets} name={name} label="Reply" onSend={onSend} />;
  await act(async () => createRoot(screen).render(<MantineProvider>{composer}</MantineProvider>));
  const field = screen.querySelector('textarea') as HTMLTextAreaElement;
  const write = (text: string) =>
    act(async () => {
      // React remembers the value that is set through the element itself, and would ignore the
      // event as no change. The setter of the prototype bypasses that.
      Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')?.set?.call(field, text);
      field.dispatchEvent(new Event('input', { bubbles: true }));
    });
  async function send(text: string): Promise<void> {
    // Needs its own `act`: `send` in the composer uses the words of the last render, so the text
    // must be rendered before Enter is pressed.
    await write(text);
    await act(async () => field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true })));
  }
  return { answers, sent, field, screen, write, send };
}

async function choosePhoto(screen: HTMLElement): Promise<void> {
  const files = screen.querySelector('input[type=file]') as HTMLInputElement;
  // The browser property accepts only a `FileList`, so an own property with an array hides it.
  Object.defineProperty(files, 'files', { value: [new File(['photo'], 'oak.png')] });
  await act(async () => files.dispatchEvent(new Event('change', { bubbles: true })));
}

// `failures` is the order in which the two answers arrive. With [0, 1], the first reply waits in
// `untilLaterSettled` until the second one is back in the field, and is then put in front of it.
// With [1, 0], the second one returns at once, and the first one follows.
test.each([
  ['first', [0, 1]],
  ['last', [1, 0]],
])('keeps the order of two unsent replies if the earlier one fails %s', async (name, failures) => {
  const { answers, field, write, send } = await openComposer(name);
  await send('Oak floor.');
  await send('And white walls.');
  await write('Thanks!');
  for (const index of failures) await act(async () => answers[index]?.(false));
  expect(field.value).toBe('Oak floor.\n\nAnd white walls.\n\nThanks!');
});

test('returns the text of a new comment that failed while the next one is still being sent', async () => {
  const { answers, send } = await openComposer('board');
  await send('Oak floor.');
  await send('And white walls.');
  // A name as the outcome skips the wait for later comments, so the text moves to that draft
  // although the second comment is still unanswered.
  await act(async () => answers[0]?.('unsent'));
  const { field } = await openComposer('unsent');
  expect(field.value).toBe('Oak floor.');
});

test('removes an unsent reply that the server has after all, unless the user has changed it', async () => {
  const { answers, sent, field, write, send } = await openComposer('lost answer');
  await send('Oak floor.');
  await act(async () => answers[0]?.(false));
  expect(field.value).toBe('Oak floor.');
  // The id is read from `sent`, so this may only be called after the comment was sent. The draft
  // that returns to an empty field keeps its ids, which is how it is recognized.
  const threadOf = (index: number) =>
    ({ comments: [{ id: sent[index]?.ids.commentId }] }) as unknown as BoardReviewThread;
  const threads = [threadOf(0)];
  const onRemoved = vi.fn();
  // The second call unsubscribes at once, so each use makes a single pass over the drafts.
  const removeArrived = () => followArrivedDrafts('u', threads, onRemoved)();
  await act(async () => removeArrived());
  expect(onRemoved).toHaveBeenCalledExactlyOnceWith(['lost answer']);
  expect(field.value).toBe('');
  await send('White walls.');
  await act(async () => answers[1]?.(false));
  // An edit gives the draft new ids. The thread that arrives next has the old one and no longer
  // matches.
  await write('White walls!');
  threads.push(threadOf(1));
  removeArrived();
  expect(onRemoved).toHaveBeenCalledOnce();
});

test('sends a comment whose photo is still uploading, and frees the text field for the next one', async () => {
  const { sent, field, screen, write, send } = await openComposer('photo');
  await choosePhoto(screen);
  await send('Like this one');
  await write('The sofa');
  expect(sent).toHaveLength(0);
  await act(async () => upload.resolve({ assetId: photoId }));
  expect(sent).toMatchObject([{ body: 'Like this one', mediaAssetIds: [photoId] }]);
  expect(field.value).toBe('The sofa');
});

test('keeps the photo of a comment whose thread is deleted before the server answers', async () => {
  const arriving = Promise.withResolvers<{ assetId: string }>();
  // The promise of the previous test is already resolved, so this upload needs a new one.
  upload.promise = arriving.promise;
  const { screen, send } = await openComposer('deleted');
  await choosePhoto(screen);
  await send('Like this one');
  await act(async () => arriving.resolve({ assetId: photoId }));
  // The server never answers here. The photo is only in the `sending` list of the draft, which
  // `moveDraft` includes because of `isLost`.
  moveDraft('u', 'deleted', 'board', { isLost: true });
  const board = await openComposer('board');
  expect(board.screen.querySelectorAll('li img')).toHaveLength(1);
});

test('keeps a photo that is still uploading when its draft moves to another text field', async () => {
  const arriving = Promise.withResolvers<{ assetId: string }>();
  upload.promise = arriving.promise;
  const { screen, write } = await openComposer('closed');
  await choosePhoto(screen);
  await write('Like this one');
  moveDraft('u', 'closed', 'next');
  const next = await openComposer('next');
  // The upload was started by the first composer. Its result has to find the photo by its key,
  // because the draft now has another name.
  await act(async () => arriving.resolve({ assetId: photoId }));
  await act(async () => next.field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true })));
  expect(next.sent).toMatchObject([{ body: 'Like this one', mediaAssetIds: [photoId] }]);
});

test('keeps a dropped photo away from the board below the text field', async () => {
  const { field, screen } = await openComposer('drop');
  const dropOnBoard = vi.fn();
  // React listens at the root, so a handler in the bubbling phase would run after this native
  // listener. Only the capture phase comes before it.
  field.form?.addEventListener('drop', dropOnBoard);
  const dataTransfer = { files: [new File(['photo'], 'oak.png')] };
  await act(async () => {
    field.dispatchEvent(Object.assign(new Event('drop', { bubbles: true }), { dataTransfer }));
  });
  expect(screen.querySelectorAll('li img')).toHaveLength(1);
  expect(dropOnBoard).not.toHaveBeenCalled();
});

test.each([
  ['removes a photo', 'li button'],
  ['clicks the button to send', '[type=submit]'],
])('keeps the focus in the text field when the user %s', async (name, selector) => {
  const { field, screen, write } = await openComposer(name);
  screen.dataset.composer = '';
  // An element can only have the focus while it is in the document.
  document.body.append(screen);
  const stopFollowing = followKeyboard();
  field.focus();
  // `upload.promise` was resolved by an earlier test, so this photo is uploaded at once.
  await choosePhoto(screen);
  await write('Like this one');
  const button = screen.querySelector<HTMLButtonElement>(selector);
  // `click()` doesn't move the focus as a real press can, so the test moves it first.
  button?.focus();
  await act(async () => button?.click());
  expect(screen.querySelectorAll('li')).toHaveLength(0);
  expect(document.activeElement).toBe(field);
  stopFollowing();
  screen.remove();
});
