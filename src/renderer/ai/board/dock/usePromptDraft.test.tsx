// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';

/**
 * Lives outside the modules that are reset, so it survives a restart like storage on disk.
 */
const drafts = new Map<string, unknown>();
vi.mock('../../../platform/drafts/drafts.ts', () => ({
  createDrafts: () => ({
    of: (id: string) => ({
      read: async () => drafts.get(id) ?? null,
      write: async (content: unknown) => drafts.set(id, content),
      remove: async () => drafts.delete(id),
    }),
  }),
}));

/**
 * Assigned again after each reset, so that `Board` uses the hook of the new window.
 */
let usePromptDraft: () => void;

function Board() {
  usePromptDraft();
  return null;
}

/** Starts the window again: only the drafts remain. */
async function openWindow() {
  // Also resets the restored flag and the dock store. All imports must follow it, so that the hook
  // and the test share the same new store.
  vi.resetModules();
  const { openTestScreen } = await import('../../../ui/testScreen.ts');
  ({ usePromptDraft } = await import('./usePromptDraft.ts'));
  const { windowClose } = await import('../../../platform/closing/index.ts');
  const dock = await import('../generateDock.ts');
  await openTestScreen(<Board />);
  return { ...dock, close: windowClose.flush, prompt: () => dock.generateDock.getState().settings.prompt };
}

test('restores the prompt that was typed right before the window was closed', async () => {
  const first = await openWindow();
  first.changeSettings({ prompt: 'warm oak kitchen' });
  // Flushing writes the prompt without waiting for the delay of 600 ms.
  await first.close();

  const second = await openWindow();
  // The draft is read asynchronously. Clearing the prompt before it arrives would change nothing,
  // so no save would be scheduled.
  await vi.waitFor(() => expect(second.prompt()).toBe('warm oak kitchen'));
  second.changeSettings({ prompt: '' });
  await second.close();
  // An empty prompt removes its draft instead of storing an empty text.
  expect(drafts.size).toBe(0);
});
