/*
 * Checks that changes of sleep and lock reach the listeners, from a real message bus and from the
 * fallback on the clock. Each test assigns the shared `power`, then calls `record`, whose first
 * listener starts the watching. Whatever the environment or the timers must look like has to be
 * set before that. The cleanup after each test stops the watching and undoes both.
 */
import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { createPower, type PowerEvent, type StoppablePower } from './power.ts';

let power: StoppablePower;

// Stopping comes first: the interval was made by the fake timers, so it must be cleared while they
// are still in place.
afterEach(() => {
  power.stop();
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

/**
 * Returns a live list that grows as events arrive, so a test can empty it in place and go on
 * reading it.
 */
function record() {
  const seen: PowerEvent[] = [];
  for (const event of ['suspend', 'resume', 'lock-screen', 'unlock-screen'] as const) {
    power.on(event, () => seen.push(event));
  }
  return seen;
}

/**
 * `spawnSync` sets `error` only when a tool can't be run. An exit code other than 0 still counts
 * as present.
 */
const hasBus = ['dbus-daemon', 'dbus-monitor', 'gdbus'].every((tool) => !spawnSync(tool, ['--version']).error);

describe.runIf(hasBus)('power events from the system bus', () => {
  it('reports each change of sleep and lock once', async () => {
    const folder = await mkdtemp(join(tmpdir(), 'power-'));
    const address = `unix:path=${join(folder, 'bus')}`;
    await writeFile(
      join(folder, 'bus.conf'),
      `<busconfig><type>system</type><listen>${address}</listen><policy context="default">
        <allow send_destination="*"/><allow receive_sender="*"/><allow user="*"/></policy></busconfig>`,
    );
    const bus = spawn('dbus-daemon', [`--config-file=${join(folder, 'bus.conf')}`, '--nofork', '--print-address']);
    try {
      // The daemon prints its address once it listens, so the first output means that clients can
      // connect.
      await once(bus.stdout, 'data');
      vi.stubEnv('DBUS_SYSTEM_BUS_ADDRESS', address);
      const signal = (path: string, name: string, ...values: string[]) =>
        execFileSync('gdbus', ['emit', '--system', '--object-path', path, '--signal', name, ...values]);
      const session = '/org/freedesktop/login1/session/_32';
      // IdleHint carries the opposite value and comes first. A parser that took any boolean of the
      // signal would report an unlock for `hint(true)`.
      const hint = (locked: boolean) =>
        signal(
          session,
          'org.freedesktop.DBus.Properties.PropertiesChanged',
          "'org.freedesktop.login1.Session'",
          `{'IdleHint': <${!locked}>, 'LockedHint': <${locked}>}`,
          '@as []',
        );

      power = createPower({ platform: 'linux' });
      const seen = record();
      // Signals sent before the monitor has subscribed are lost, so the signal is repeated until
      // one arrives. This can leave several suspends, some of them late, which is why the last
      // check filters them out.
      await vi.waitFor(() => {
        signal('/org/freedesktop/login1', 'org.freedesktop.login1.Manager.PrepareForSleep', 'true');
        expect(seen).toContain('suspend');
      });
      seen.length = 0;
      signal(session, 'org.freedesktop.login1.Session.Lock');
      hint(true);
      hint(false);
      signal(session, 'org.freedesktop.login1.Session.Unlock');
      // The resume is sent last. Once it is seen, the lines before it have been read, so a
      // repeated lock or unlock would show up in the list.
      signal('/org/freedesktop/login1', 'org.freedesktop.login1.Manager.PrepareForSleep', 'false');
      await vi.waitFor(() => expect(seen).toContain('resume'));
      expect(seen.filter((event) => event !== 'suspend')).toEqual(['lock-screen', 'unlock-screen', 'resume']);
    } finally {
      bus.kill();
      await rm(folder, { recursive: true });
    }
  });
});

describe('a system without power events', () => {
  it.each<[string, NodeJS.Platform]>([
    ['never had one', 'darwin'],
    ['lacks its monitor', 'linux'],
  ])('that %s still reports the resume, detected by the clock', async (_, platform) => {
    vi.stubEnv('PATH', '/nowhere');
    const log = vi.spyOn(console, 'warn').mockImplementation(() => {});
    // Timeouts stay real. Only what the clock watcher uses is faked.
    vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] });
    power = createPower({ platform });
    const seen = record();

    // On Linux the clock takes over only after the failed start is reported, so early rounds see
    // nothing and are repeated.
    await vi.waitFor(() => {
      vi.advanceTimersByTime(60_000);
      expect(seen).toEqual([]);
      // Moving the clock fires no timer. The next check finds 3,615,000 ms since the last one,
      // above the limit of 45,000, while the normal checks before it found 15,000.
      vi.setSystemTime(Date.now() + 3_600_000);
      vi.advanceTimersByTime(15_000);
      expect(seen).toEqual(['resume']);
    });
    log.mockRestore();
  });
});
