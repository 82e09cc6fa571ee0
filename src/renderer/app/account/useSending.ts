import { useState } from 'react';

/** As much of a refused answer as says why. */
export interface SendingFailure {
  error?: string;
  code?: string;
  retryAfterSeconds?: number;
}

/** One request of a form: whether it runs, and why the last one was refused. What was typed stays. */
export function useSending() {
  const [sending, setSending] = useState(false);
  const [failure, setFailure] = useState<SendingFailure | null>(null);

  /** The request answers its refusal, or null. One that throws is a refusal as well. */
  async function send(request: () => Promise<SendingFailure | null>): Promise<boolean> {
    setSending(true);
    setFailure(null);
    const refusal = await request().catch((error: unknown) => ({
      error: error instanceof Error ? error.message : String(error),
    }));
    setSending(false);
    setFailure(refusal);
    return refusal === null;
  }

  return { sending, failure, send, forgetFailure: () => setFailure(null) };
}
