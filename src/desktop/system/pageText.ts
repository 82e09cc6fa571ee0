import type { Session } from '../protocol.ts';

/** One protocol message must stay far below 70 MB, or the browser closes the pipe and with it the program. */
const PIECE_LENGTH = 4 * 1024 * 1024;

/**
 * Runs a function of ours in a page: it gets one text and answers a text or null, each of any length. The function
 * must not use anything from outside. Fails with the page's own error.
 */
export async function callWithText(
  session: Pick<Session, 'send'>,
  work: (text: string) => string | null | Promise<string | null>,
  text = '',
): Promise<string | null> {
  const { result: holder } = await session.send('Runtime.evaluate', { expression: '[]' });

  async function call(functionDeclaration: string, ...values: (string | number)[]): Promise<unknown> {
    const { result, exceptionDetails } = await session.send('Runtime.callFunctionOn', {
      objectId: holder.objectId,
      functionDeclaration,
      arguments: values.map((value) => ({ value })),
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  try {
    for (let start = 0; start < text.length; start += PIECE_LENGTH) {
      await call('function (piece) { this.push(piece); }', text.slice(start, start + PIECE_LENGTH));
    }
    // Bundlers wrap named functions in a call of "__name".
    const length = await call(`async function () {
      const __name = (named) => named;
      this.answer = await (${work})(this.splice(0).join(''));
      return this.answer?.length ?? null;
    }`);
    if (typeof length !== 'number') return null;
    let answer = '';
    while (answer.length < length) {
      answer += await call(
        'function (start, end) { return this.answer.slice(start, end); }',
        answer.length,
        answer.length + PIECE_LENGTH,
      );
    }
    return answer;
  } finally {
    // The page may be gone by now, and the text with it.
    if (holder.objectId) session.send('Runtime.releaseObject', { objectId: holder.objectId }).catch(() => {});
  }
}
