/** Attempts to connect. An attempt settles once, and is ignored if a newer one has replaced it. */
import { protocolError } from '../inputs.ts';

export interface CollaborationConnectAttempt<Ready> {
  readonly mode: 'initial' | 'reconnect';
  readonly generation: number;
  readonly promise: Promise<Ready>;
  settled: boolean;
  /** True while the first synchronization is being processed. */
  syncCompleting: boolean;
  /** True while the initial document is being sent to the server. */
  initializing: boolean;
  timer: NodeJS.Timeout | null;
  readonly resolve: (value: Ready) => void;
  readonly reject: (failure: unknown) => void;
}

export interface AttemptOwner<Ready> {
  providerGeneration: number;
  connectAttempt: CollaborationConnectAttempt<Ready> | null;
}

export function createBoardCollaborationConnectionAttemptManager<Ready>({
  connectTimeoutMs,
  setTimer = setTimeout,
  clearTimer = clearTimeout,
}: {
  connectTimeoutMs: number;
  setTimer?: (task: () => void, ms: number) => NodeJS.Timeout;
  clearTimer?: (timer: NodeJS.Timeout) => void;
}) {
  type Attempt = CollaborationConnectAttempt<Ready>;

  function createAttempt(owner: AttemptOwner<Ready>, mode: Attempt['mode'], generation: number): Attempt {
    const { promise, resolve, reject } = Promise.withResolvers<Ready>();
    // Avoids an unhandled rejection if nobody waits for the result any more.
    promise.catch(() => {});
    const state = { settled: false, syncCompleting: false, initializing: false, timer: null };
    const attempt: Attempt = { mode, generation, promise, resolve, reject, ...state };
    const giveUp = () => settleAttempt(owner, attempt, false, protocolError('board_collaboration_connect_timed_out'));
    attempt.timer = setTimer(giveUp, connectTimeoutMs);
    attempt.timer.unref?.();
    owner.connectAttempt = attempt;
    return attempt;
  }

  /** Returns false if the attempt was already settled or replaced by a newer one. */
  function settleAttempt(owner: AttemptOwner<Ready>, attempt: Attempt | null, success: true, value: Ready): boolean;
  function settleAttempt(owner: AttemptOwner<Ready>, attempt: Attempt | null, success: false, value: unknown): boolean;
  function settleAttempt(owner: AttemptOwner<Ready>, attempt: Attempt | null, success: boolean, value: unknown) {
    if (!attempt || attempt.settled || owner.connectAttempt !== attempt) return false;
    if (attempt.generation !== owner.providerGeneration) return false;
    attempt.settled = true;
    owner.connectAttempt = null;
    stopDeadline(attempt);
    if (success) attempt.resolve(value as Ready);
    else attempt.reject(value);
    return true;
  }

  function stopDeadline(attempt: Attempt): void {
    if (attempt.timer) clearTimer(attempt.timer);
    attempt.timer = null;
  }

  return { createAttempt, settleAttempt, stopDeadline };
}
