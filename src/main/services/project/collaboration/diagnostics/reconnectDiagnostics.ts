/** Logs reconnects and closed sockets. Only known reasons and numbers are written, never content. */
import type { WebSocket } from 'ws';
import { closeCodeOf } from '../transport/closeReasons.ts';
import { ignoreErrors } from './ignoreErrors.ts';

const SAFE_RECONNECT_REASONS: ReadonlySet<unknown> = new Set([
  'board_collaboration_authentication_failed',
  'board_collaboration_connect_timed_out',
  'board_collaboration_document_invalid',
  'board_collaboration_durable_receipt_scope_mismatch',
  'board_collaboration_provider_stale',
  'board_collaboration_reconnect_failed',
  'board_collaboration_reconnect_superseded',
  'board_collaboration_route_invalid',
  'board_collaboration_server_not_configured',
  'board_collaboration_session_key_stale',
  'project_write_account_changed',
  'collaboration-access-changed',
  'collaboration-access-denied',
  'collaboration-board-deleted',
  'collaboration-canvas-deleted',
  'collaboration-canvas-documents-off',
  'collaboration-connection-pending',
  'collaboration-not-initialized',
  'collaboration-protocol-invalid',
  'collaboration-reconnect-required',
  'collaboration-unavailable',
  'collaboration-update-required',
  'token_changed',
  'token_refreshed',
  'forced',
]);
const LOGGED_EVENTS: ReadonlySet<string> = new Set([
  'closed',
  'retiring-socket',
  'retired-socket-closed',
  'retired-socket-timeout',
]);

export interface DiagnosticsAttempt {
  readonly generation: number;
  readonly id: number;
  readonly startedAt: number;
}

export interface TransportFacts {
  event: string;
  generation: number;
  readyState?: number | undefined;
  code?: number | undefined;
  reason?: string | undefined;
  receiveIdleMs?: number | null;
  sentCloseFrame?: boolean | undefined;
  receivedCloseFrame?: boolean | undefined;
}

export interface ReconnectLine {
  event: 'start' | 'success' | 'failure';
  attempt: number;
  generation: number;
  durationMs: number;
  reason: string;
}

/** The optional connection log, see `transportTrace.ts`. */
export interface TransportTrace {
  observeSocket(socket: WebSocket, generation: number): void;
  bindServerSocket(socket: object, id: string): void;
  reconnect(line: ReconnectLine): void;
}

export type ReconnectDiagnostics = ReturnType<typeof createBoardCollaborationConnectionDiagnostics>;

export function createBoardCollaborationConnectionDiagnostics({
  logger = console,
  now = Date.now,
  transportTrace = null,
}: {
  logger?: Pick<Console, 'info'>;
  now?: () => number;
  transportTrace?: TransportTrace | null;
} = {}) {
  const running = new Set<DiagnosticsAttempt>();
  let count = 0;

  function write(event: ReconnectLine['event'], { id, generation, startedAt }: DiagnosticsAttempt, reason: unknown) {
    const line: ReconnectLine = {
      event,
      attempt: id,
      generation: Number.isSafeInteger(generation) && generation >= 0 ? generation : 0,
      durationMs: event === 'start' ? 0 : (wholeTime(now() - startedAt) ?? 0),
      reason: normalizeReconnectDiagnosticReason(reason),
    };
    ignoreErrors(() => transportTrace?.reconnect(line));
    ignoreErrors(() => logger.info('[board-collaboration] provider reconnect', line));
  }

  function finish(event: 'success' | 'failure', attempt: DiagnosticsAttempt, reason: unknown): boolean {
    if (!running.delete(attempt)) return false;
    write(event, attempt, reason);
    return true;
  }

  return Object.freeze({
    start({ generation }: { generation: number }): DiagnosticsAttempt {
      count += 1;
      const attempt = Object.freeze({ generation, id: count, startedAt: now() });
      running.add(attempt);
      write('start', attempt, 'token_changed');
      return attempt;
    },
    success: (attempt: DiagnosticsAttempt) => finish('success', attempt, 'token_refreshed'),
    failure: (attempt: DiagnosticsAttempt, reason: unknown) => finish('failure', attempt, reason),
    transport({ event, generation, readyState, code, reason, ...rest }: TransportFacts): void {
      if (!LOGGED_EVENTS.has(event)) return;
      const line = {
        atMs: wholeTime(now()) ?? 0,
        event,
        generation,
        readyState: readyState ?? null,
        code: closeCodeOf(code),
        reason: normalizeReconnectDiagnosticReason(reason),
        receiveIdleMs: wholeTime(rest.receiveIdleMs ?? null),
        sentCloseFrame: rest.sentCloseFrame ?? null,
        receivedCloseFrame: rest.receivedCloseFrame ?? null,
      };
      ignoreErrors(() => logger.info('[board-collaboration] transport', line));
    },
    observeSocket: (socket: WebSocket, generation: number) =>
      ignoreErrors(() => transportTrace?.observeSocket(socket, generation)),
    bindServerSocket: (socket: object, id: string) => ignoreErrors(() => transportTrace?.bindServerSocket(socket, id)),
  });
}

export function normalizeReconnectDiagnosticReason(value: unknown): string {
  return SAFE_RECONNECT_REASONS.has(value) ? (value as string) : 'unknown';
}

function wholeTime(ms: number | null): number | null {
  return ms !== null && Number.isFinite(ms) && ms >= 0 ? Math.round(ms) : null;
}
