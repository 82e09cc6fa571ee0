/** The channels for copying board items. */
import { IPC_CHANNELS } from '../../../shared/constants/ipcChannels.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { errorTextForPage } from '../../bridge/channelFailures.ts';
import type { AppChannels } from '../../bridge/channels.ts';

export function register(channels: AppChannels): void {
  // Turns a thrown error into a resolved `success: false` answer, so the window gets an error text
  // and not a rejected call. Only the code, or without one the message, is logged.
  const answered = async <Answer>(run: () => Promise<Answer>) => {
    try {
      // Without `await`, a rejection would leave this function before the `catch` could handle it.
      return await run();
    } catch (error) {
      console.error('[item-copy] IPC handler failed:', codeOf(error) ?? messageOf(error));
      return { success: false as const, error: errorTextForPage(error, 'item_copy_failed') };
    }
  };
  // The import sits inside the wrapped task, so a module that fails to load is answered like any
  // other failure.
  channels.handle(IPC_CHANNELS.ITEM_COPY.COPY, (sent) =>
    answered(async () => (await import('./boardItems.ts')).copyItem(sent)),
  );
  channels.handle(IPC_CHANNELS.ITEM_COPY.COPY_DOCUMENTS, (sent) =>
    answered(async () => (await import('./cardDocuments.ts')).copyCardDocuments(sent)),
  );
  channels.handle(IPC_CHANNELS.ITEM_COPY.KEEP_SHARED_FILES, (sent) =>
    answered(async () => (await import('./cardDocuments.ts')).keepSharedFiles(sent)),
  );
}
