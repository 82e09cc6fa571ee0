import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { VisionFailure } from '../../../shared/vision/modelFiles.ts';

/** Returns errors to pages as answers, with the error's own code or the default code of the service. */
export async function withVisionErrors<Answer>(
  code: string,
  task: () => Answer | Promise<Answer>,
): Promise<Answer | VisionFailure> {
  try {
    return await task();
  } catch (error) {
    return { ok: false, code: codeOf(error) ?? code, error: messageOf(error) };
  }
}
