/** The channels for the drafts of the image editor. */

import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import { PATHS } from '../../utils/appPaths.ts';
import { createImageDocServerClient, type ImageDocServerClient } from './imageDocServerClient.ts';
import { createImageEditorDraftStore, type ImageEditorDraftStore } from './imageEditorDraftStore.ts';

interface DraftServiceParts {
  store?: ImageEditorDraftStore;
  docClient?: Pick<ImageDocServerClient, 'request'>;
}

/**
 * Digits and capitals don't match, so a new error code must use lower-case letters and underscores
 * after the prefix.
 */
const CODE = /^image_editor_draft_[a-z_]+$/;

export const imageEditorDraftService = {
  register(channels: AppChannels, { store, docClient }: DraftServiceParts = {}): void {
    // The default store and client are created at registration, not when the module loads, so the
    // draft folder is looked up at that time.
    const drafts =
      store ??
      createImageEditorDraftStore({
        rootDir: PATHS.IMAGE_EDITOR_DRAFT_DIR(),
        accountScopeProvider: authSessionProvider,
      });
    const client = docClient ?? createImageDocServerClient();

    // The task is passed as a function, so that answer also catches what is thrown before a
    // promise exists.
    channels.handle('image-editor-draft:write', (payload) => answer(() => drafts.write(payload)));
    channels.handle('image-editor-draft:list', (payload) => answer(() => drafts.list(payload)));
    channels.handle('image-editor-draft:read', (payload) => answer(() => drafts.read(payload)));
    channels.handle('image-editor-draft:discard', (payload) => answer(() => drafts.discard(payload)));
    channels.handle('image-editor-draft:note-unattached', (payload) => answer(() => drafts.noteUnattached(payload)));
    channels.handle('image-editor-draft:settle-unattached', (payload) =>
      answer(() => drafts.settleUnattached(payload)),
    );
    channels.handle('image-editor-draft:take-unattached', (payload) => answer(() => drafts.takeUnattached(payload)));
    channels.handle('image-editor-draft:sweep-team', (payload) =>
      answer(() => {
        const { expectedAccountUserId: expectedUserId } = payload;
        // A failed request rejects here, and the sweep counts that as no answer: the time without
        // access neither starts nor is cleared, and no draft is deleted for it.
        const askAccess = async (boardId: ProjectId) =>
          (await client.request({ operation: 'access', boardId, expectedUserId }))?.access;
        return drafts.sweepTeamDrafts(payload, { askAccess });
      }),
    );
    channels.handle('image-editor-draft:read-file', (payload) => answer(() => drafts.readFile(payload)));
  },
};

/** Converts errors to an answer with a code, so that the page can decide what to do. */
async function answer<Answer>(task: () => Promise<Answer>): Promise<Answer | { ok: false; error: string }> {
  try {
    // The await is needed: a promise returned without it would reject outside this try block.
    // Refusals that the store returns as values pass through unchanged.
    return await task();
  } catch (error) {
    // The store throws coded errors for bad input or a changed account. The message is used if
    // there is no code, and text that doesn't match CODE, such as a system message with a path, is
    // replaced by the general code.
    const code = codeOf(error) ?? messageOf(error);
    return { ok: false, error: CODE.test(code) ? code : 'image_editor_draft_failed' };
  }
}
