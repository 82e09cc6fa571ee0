import type { Session } from '../protocol.ts';

/**
 * The browser closes the pipe when a protocol message reaches about 70 MB, which would end the program. So long texts
 * are read in pieces.
 */
const PIECE_LENGTH = 8 * 1024 * 1024;

/** Returns the result of an expression in a page as text of any length. Rejects with the page's own error. */
export async function readPageText(session: Pick<Session, 'send'>, expression: string): Promise<string | null> {
  const { result: holder, exceptionDetails } = await session.send('Runtime.evaluate', {
    expression: `Promise.resolve(${expression}).then((text) => ({ text }))`,
    awaitPromise: true,
  });
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);

  let text = '';
  for (;;) {
    const { result } = await session.send('Runtime.callFunctionOn', {
      objectId: holder.objectId,
      functionDeclaration: 'function (start, end) { return this.text && this.text.slice(start, end); }',
      arguments: [{ value: text.length }, { value: text.length + PIECE_LENGTH }],
      returnByValue: true,
    });
    if (typeof result.value !== 'string') return null;
    text += result.value;
    if (result.value.length < PIECE_LENGTH) return text;
  }
}
