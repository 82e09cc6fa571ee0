import { codeOf } from '../../../shared/errors/codedError.ts';

/**
 * An answer can get lost after the server has created a document. The next attempt then repeats the request with the same id,
 * so that there is one document instead of two.
 */
export function createRepeatableCreation(kind: 'page' | 'sheet', isListed: (id: string) => boolean) {
  /** The ids of failed attempts, by request. */
  const unconfirmed = new Map<string, string>();

  return async function create<Answer>(request: object, send: (id: string) => Promise<Answer>): Promise<Answer> {
    const key = JSON.stringify(request);
    const failed = unconfirmed.get(key);
    unconfirmed.delete(key);
    // The user has seen a listed document, and wants another one.
    const isRepeat = failed !== undefined && !isListed(failed);
    const id = isRepeat ? failed : `${kind}_${crypto.randomUUID()}`;
    try {
      return await send(id);
    } catch (error) {
      // The document of the failed attempt exists, and was changed since.
      if (isRepeat && codeOf(error) === `${kind}_already_exists`) return create(request, send);
      unconfirmed.set(key, id);
      throw error;
    }
  };
}
