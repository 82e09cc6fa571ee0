import { useState } from 'react';

/** The fields of a failed response that explain the reason. */
export interface SendingFailure {
  error?: string;
  code?: string;
  retryAfterSeconds?: number;
}

/** Tracks the request of a form: whether it is running, and why the last one failed. */
export function useSending() {
  const [sending, setSending] = useState(false);
  const [failure, setFailure] = useState<SendingFailure | null>(null);

  /** The request returns its failure or null. If it throws, that counts as a failure. */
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
