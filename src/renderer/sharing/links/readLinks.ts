import { useEffect } from 'react';
import { messageOf } from '../../../shared/errors/codedError.ts';

const RETRY_MS = 3_000;

/** Returns null if the call was refused or failed. */
export async function answerOrNull<Answer extends { success: boolean }>(
  call: () => Promise<Answer>,
): Promise<Extract<Answer, { success: true }> | null> {
  try {
    const answer = await call();
    return isSuccess(answer) ? answer : null;
  } catch (error) {
    console.warn('[share] links were not read:', messageOf(error));
    return null;
  }
}

export function isSuccess<Answer extends { success: boolean }>(
  answer: Answer,
): answer is Extract<Answer, { success: true }> {
  return answer.success;
}

/** Retries while loading fails. The server rejects the links of a new project for a few seconds after its creation. */
export function useRetry(hasFailed: boolean, reload: () => Promise<void>): void {
  useEffect(() => {
    if (!hasFailed) return;
    const timer = setInterval(() => void reload(), RETRY_MS);
    return () => clearInterval(timer);
  }, [hasFailed, reload]);
}
