import { beforeEach, expect, it, vi } from 'vitest';
import type { ConnectionRecord } from '../connectionRecord.ts';
import { createBoardCollaborationRecoveryTelemetry } from './recoveryTelemetry.ts';

const USER = '0b9c6d9e-6f1c-4c58-9c1c-0b9c6d9e6f1c';
const MINUTE = 60_000;
const START = Date.UTC(2026, 0, 5);

beforeEach(() => {
  vi.useFakeTimers({ now: START });
  return () => vi.useRealTimers();
});

/** Simulates restarts: the disk keeps its content. */
function createComputer() {
  const disk: { value: unknown } = { value: null };
  const sent: Record<string, unknown>[] = [];
  const account = { userId: USER };
  const server: { status: number | null } = { status: null };
  const start = () =>
    createBoardCollaborationRecoveryTelemetry({
      appVersion: '1.2.3',
      platform: 'linux 6.1',
      captureAccountScope: () => ({ ...account, generation: 1 }) as never,
      isAccountScopeCurrent: () => true,
      store: {
        read: async () => structuredClone(disk.value),
        write: async (value) => {
          disk.value = structuredClone(value);
        },
      },
      async send(report) {
        if (server.status) throw Object.assign(new Error('refused'), { status: server.status });
        sent.push(report);
      },
    });
  return { disk, sent, account, server, start };
}

const connection = () => ({}) as ConnectionRecord;
const close = { code: 1006, reason: '', receiveIdleMs: 20_000, receivedCloseFrame: false };

it('reports a lost connection when its board has been saved again', async () => {
  const { sent, start } = createComputer();
  const telemetry = start();
  const record = connection();
  telemetry.observeStatus(record, 'reconnecting', 'connection_lost');
  telemetry.observeReady(record, 'initial');
  telemetry.observeServerSocket(record, 'first');
  telemetry.observeClose(record, close);
  await vi.advanceTimersByTimeAsync(4_000);
  telemetry.observeStatus(record, 'reconnecting', 'connection_lost');
  telemetry.observeClose(record, { ...close, code: 1013 });
  telemetry.observeDurableSync(record);
  await vi.advanceTimersByTimeAsync(2_000);
  telemetry.observeStatus(record, 'connected', 'reconnected');
  telemetry.observeServerSocket(record, 'second');
  telemetry.observeDurableSync(record);
  await vi.advanceTimersByTimeAsync(0);
  expect(sent).toEqual([
    expect.objectContaining({
      outcome: 'recovered',
      durationMs: 6_000,
      startedAgoMs: 6_000,
      transportBackMs: 6_000,
      closeCode: 1006,
      endReason: 'reconnected',
      previousServerSocket: 'first',
      nextServerSocket: 'second',
    }),
  ]);
});

it('reports a connection that was lost before a restart, and only for its own account', async () => {
  const computer = createComputer();
  const record = connection();
  const telemetry = computer.start();
  telemetry.observeReady(record, 'initial');
  telemetry.observeStatus(record, 'reconnecting', 'connection_lost');
  await vi.advanceTimersByTimeAsync(10_000);
  telemetry.observeStatus(record, 'connecting', undefined);
  await vi.advanceTimersByTimeAsync(2_000);

  computer.account.userId = USER.replace('0b', '1b');
  const other = computer.start();
  other.observeReady(connection(), 'initial');
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(computer.sent).toEqual([]);
  computer.account.userId = USER;
  await other.flush();
  const expected = { outcome: 'abandoned', endReason: 'app_closed', durationMs: 10_000 };
  expect(computer.sent).toEqual([expect.objectContaining(expected)]);
});

it.each([
  ['retries with growing delays', 503, [1, 2, 4], 1],
  ['drops a report that the server can never accept', 422, [1], 0],
  ['waits for the next run if the server has no such route', 404, [1], 1],
])('%s', async (_case, status, attemptsAfterMinutes, kept) => {
  const computer = createComputer();
  computer.server.status = status;
  const telemetry = computer.start();
  const record = connection();
  telemetry.observeReady(record, 'initial');
  telemetry.observeStatus(record, 'reconnecting', 'connection_lost');
  telemetry.observeStatus(record, 'closed', 'collaboration-access-changed');
  await vi.advanceTimersByTimeAsync((attemptsAfterMinutes.at(-1) ?? 0) * 5 * MINUTE);
  const { entries } = computer.disk.value as { entries: { sendAttempts: number }[] };
  expect(entries).toHaveLength(kept);
  if (status === 503) expect(entries[0]?.sendAttempts).toBe(3);
  computer.server.status = null;
  if (status === 404) await computer.start().flush();
  await vi.advanceTimersByTimeAsync(60 * MINUTE);
  expect(computer.sent).toHaveLength(kept);
});
