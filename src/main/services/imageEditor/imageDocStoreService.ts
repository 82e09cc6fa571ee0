/** The channel for image documents on the server. */
import type { ImageDocRefusal } from '../../../shared/channels/imageDoc.ts';
import { codeOf } from '../../../shared/errors/codedError.ts';
import { recordOf, textOf } from '../../../shared/records/looseValues.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { createImageDocServerClient, ImageDocRequestError, type ImageDocServerClient } from './imageDocServerClient.ts';
import { imageEditorDevTiming } from './imageEditorDevTiming.ts';

/**
 * A code has 3 to 64 characters: one lower-case letter, then 2 to 63 lower-case letters, digits or
 * underscores.
 */
const CODE = /^[a-z][a-z0-9_]{2,63}$/;

export const imageDocStoreService = {
  register(channels: AppChannels, client: ImageDocServerClient = createImageDocServerClient()): void {
    channels.handle('image-doc:request', async (payload) => {
      const startedAt = performance.now();
      // Runs once for each request, right after the client settles, so the time covers the client
      // call alone.
      const note = (ok: boolean) =>
        imageEditorDevTiming.note({
          kind: 'doc.request',
          operation: textOf(recordOf(payload).operation),
          ms: performance.now() - startedAt,
          ok,
        });
      try {
        const result = await client.request(payload);
        note(true);
        return { ok: true, result };
      } catch (error) {
        note(false);
        return refusalOf(error);
      }
    });
  },
};

/**
 * Just an ImageDocRequestError supplies a status and details; for other errors both are null. The
 * code is passed on if it matches CODE. A system code such as EMFILE fails because of its capitals
 * and becomes "image_doc_unavailable".
 */
function refusalOf(error: unknown): ImageDocRefusal {
  const code = codeOf(error);
  const { status = null, details = null } = error instanceof ImageDocRequestError ? error : {};
  return { ok: false, code: code && CODE.test(code) ? code : 'image_doc_unavailable', status, details };
}
