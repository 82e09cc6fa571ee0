/** Measures how long boards need to reconnect, and reports it to the server. */
import { randomUUID } from 'node:crypto';
import os from 'node:os';
import path from 'node:path';
import type { Power } from '../../../../../desktop/contract.ts';
import { recordOf } from '../../../../../shared/records/looseValues.ts';
import { authSessionProvider } from '../../../../supabase/auth/authSessionProvider.ts';
import { PATHS } from '../../../../utils/appPaths.ts';
import { requestJson } from '../../../ai/server/paidAiServerClient.ts';
import type { CloseFacts, RecoveryTelemetry } from '../connectionParts.ts';
import type { ConnectionRecord } from '../connectionRecord.ts';
import {
  createBoardCollaborationRecoveryOutboxStore,
  createRecoveryOutbox,
  type RecoveryOutboxOptions,
} from './recoveryOutbox.ts';
import {
  appVersionText,
  closeEntry,
  closeFields,
  countAttempts,
  isAccountId,
  platformText,
  type RecoveryOutboxEntry,
  type RecoveryOutcome,
  serverSocketId,
} from './recoveryReport.ts';
import { POWER_EVENTS } from './transportTrace.ts';

export const COLLABORATION_RECOVERY_TELEMETRY_ROUTE = '/api/telemetry/collaboration-recovery';
const SEND_TIMEOUT_MS = 15_000;
const POWER_WINDOW_MS = 2 * 60_000;
/** The close event of a socket arrives shortly before the status of its board. */
const CLOSE_MATCH_MS = 5_000;
const LOSSES: readonly string[] = ['connecting', 'reconnecting', 'disconnected'];
const PENDING_REASON = 'collaboration-connection-pending';
const TOKEN_REASONS: readonly unknown[] = ['token_changed', 'token_refreshed'];

export interface RecoveryTelemetryOptions extends Partial<RecoveryOutboxOptions> {
  newId?: () => string;
  appVersion?: string | null;
  platform?: string | null;
}

/** The state that is tracked for one connection. */
interface Watched {
  wasReady: boolean;
  entry: RecoveryOutboxEntry | null;
  serverSocket: string | null;
  lastClose: (ReturnType<typeof closeFields> & { atMs: number }) | null;
}

export function createBoardCollaborationRecoveryTelemetry({
  now: clock = Date.now,
  newId = randomUUID,
  appVersion = null,
  platform = null,
  ...given
}: RecoveryTelemetryOptions = {}) {
  const now = () => {
    const time = clock();
    return Number.isFinite(time) ? time : 0;
  };
  const outbox = createRecoveryOutbox({
    captureAccountScope: () => null,
    isAccountScopeCurrent: () => false,
    send: null,
    store: null,
    setTimer: setTimeout,
    clearTimer: clearTimeout,
    logger: console,
    ...given,
    now,
  });
  const watched = new WeakMap<ConnectionRecord, Watched>();
  let powerAtMs = Number.NEGATIVE_INFINITY;
  let isFirstReady = true;

  function of(record: ConnectionRecord): Watched {
    const known = watched.get(record) ?? { wasReady: false, entry: null, serverSocket: null, lastClose: null };
    watched.set(record, known);
    return known;
  }

  function open(connection: Watched, atMs: number): void {
    const userId = given.captureAccountScope?.()?.userId;
    if (!isAccountId(userId)) return;
    const { lastClose } = connection;
    connection.lastClose = null;
    const { atMs: closedAtMs, ...close } =
      lastClose && atMs - lastClose.atMs <= CLOSE_MATCH_MS ? lastClose : { atMs, ...NO_CLOSE };
    connection.entry = {
      userId,
      open: true,
      lastSeenAtMs: atMs,
      reachableAtMs: null,
      transportBackAtMs: null,
      sendAttempts: 0,
      nextAttemptAtMs: null,
      incident: {
        id: newId(),
        startedAtMs: closedAtMs,
        outcome: 'abandoned',
        durationMs: 0,
        reachableMs: null,
        transportBackMs: null,
        ...close,
        attempts: 0,
        ownershipPending: false,
        tokenRotation: false,
        powerEvent: closedAtMs - powerAtMs <= POWER_WINDOW_MS,
        endReason: null,
        previousServerSocket: connection.serverSocket,
        nextServerSocket: null,
        appVersion: appVersionText(appVersion),
        platform: platformText(platform),
      },
    };
    outbox.add(connection.entry);
  }

  function close(connection: Watched, outcome: RecoveryOutcome, reason: unknown): void {
    const { entry, serverSocket } = connection;
    Object.assign(connection, { lastClose: null, entry: null });
    if (!entry) return;
    closeEntry(entry, {
      outcome,
      reason,
      atMs: now(),
      nextServerSocket: outcome === 'recovered' ? serverSocket : null,
    });
    outbox.scheduleWrite();
    void outbox.flush();
  }

  function touch(entry: RecoveryOutboxEntry): void {
    entry.lastSeenAtMs = now();
    outbox.scheduleWrite();
  }

  function onConnectionLost(connection: Watched, reason: unknown): void {
    if (!connection.entry && connection.wasReady) open(connection, now());
    const { entry } = connection;
    if (!entry) return;
    entry.transportBackAtMs = null;
    entry.incident.ownershipPending ||= reason === PENDING_REASON;
    entry.incident.tokenRotation ||= TOKEN_REASONS.includes(reason);
    touch(entry);
  }

  const observers: RecoveryTelemetry = {
    observeReady(record, mode) {
      const connection = of(record);
      connection.wasReady = true;
      if (connection.entry) {
        connection.entry.incident.tokenRotation ||= mode === 'reconnect';
        connection.entry.transportBackAtMs ??= now();
      }
      if (isFirstReady) void outbox.flush();
      isFirstReady = false;
    },
    observeStatus(record, status, reason) {
      const connection = of(record);
      if (status === 'closed') close(connection, 'closed', reason);
      else if (status === 'disconnected' && reason === PENDING_REASON) close(connection, 'gave_up', reason);
      else if (LOSSES.includes(status)) onConnectionLost(connection, reason);
      else if (status === 'connected' && connection.entry) {
        connection.entry.incident.tokenRotation ||= reason === 'token_refreshed';
        connection.entry.transportBackAtMs ??= now();
        touch(connection.entry);
      }
    },
    observeSocket(record, socket) {
      const { entry } = of(record);
      if (entry) entry.incident.attempts = countAttempts(entry.incident.attempts + 1);
      socket.once('open', () => {
        const { entry: current } = of(record);
        if (!current || current.reachableAtMs !== null) return;
        current.reachableAtMs = now();
        touch(current);
      });
    },
    observeClose(record, facts: CloseFacts) {
      const connection = of(record);
      const fields = closeFields(facts);
      const { incident } = connection.entry ?? {};
      if (!incident) connection.lastClose = { ...fields, atMs: now() };
      // Keep the first close code; later ones come from failed retries.
      else if (incident.closeCode === null && fields.closeCode !== null) Object.assign(incident, fields);
    },
    observeServerSocket(record, id) {
      const connection = of(record);
      connection.serverSocket = serverSocketId(id) ?? connection.serverSocket;
    },
    observeDurableSync(record) {
      const connection = of(record);
      if (connection.entry && connection.entry.transportBackAtMs !== null)
        close(connection, 'recovered', 'reconnected');
    },
    observeRecordRemoved: (record) => close(of(record), 'abandoned', 'board_closed'),
  };

  return Object.freeze({
    ...observers,
    observePower(): void {
      powerAtMs = now();
      for (const { incident } of outbox.open()) incident.powerEvent = true;
    },
    flush: outbox.flush,
  });
}

const NO_CLOSE = { closeCode: null, closeReason: null, closeFrameReceived: null, receiveIdleMs: null };

export function createDefaultBoardCollaborationRecoveryTelemetry({
  appVersion,
  power,
}: {
  appVersion: string | null;
  power: Power;
}): RecoveryTelemetry {
  const telemetry = createBoardCollaborationRecoveryTelemetry({
    appVersion,
    platform: `${process.platform} ${os.release()}`,
    captureAccountScope: () => authSessionProvider.captureAccountScope(),
    isAccountScopeCurrent: (scope) => authSessionProvider.isAccountScopeCurrent(scope),
    store: createBoardCollaborationRecoveryOutboxStore(() =>
      path.join(path.dirname(PATHS.LOG_DIR()), 'collaboration-recovery-outbox.json'),
    ),
    async send(report, expectedAccountScope) {
      const answer = recordOf(
        await requestJson(COLLABORATION_RECOVERY_TELEMETRY_ROUTE, {
          method: 'POST',
          body: report,
          expectedAccountScope,
          timeoutMs: SEND_TIMEOUT_MS,
          refreshOnAuthFailure: false,
        }),
      );
      if (answer.success !== true || answer.id !== report.id) {
        throw new Error('collaboration_recovery_report_response_invalid');
      }
    },
  });
  for (const event of POWER_EVENTS) power.on(event, telemetry.observePower);
  return telemetry;
}
