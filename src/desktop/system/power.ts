import { spawn } from 'node:child_process';
import { Socket } from 'node:net';
import { createInterface } from 'node:readline';
import type { Off, Power } from '../contract.ts';

export type PowerEvent = Parameters<Power['on']>[0];
type Report = (event: PowerEvent) => void;

/** A system program that runs in the background and writes power events, with a parser for its lines. */
interface Monitor {
  command: string;
  args: string[];
  readLine(report: Report): (line: string) => void;
}

export interface StoppablePower extends Power {
  stop(): void;
}

/**
 * Watches power events, starting with the first listener. This never fails: if the system reports no events, the clock
 * is used.
 */
export function createPower({ platform = process.platform }: { platform?: NodeJS.Platform } = {}): StoppablePower {
  const listeners = new Set<{ event: PowerEvent; listener: () => void }>();
  const report: Report = (event) => {
    for (const entry of [...listeners]) if (entry.event === event) entry.listener();
  };
  let stopWatching: Off | null = null;

  function watch(): Off {
    const monitor = MONITORS[platform];
    if (!monitor) return watchClock(report);
    return watchMonitor(monitor, report, () => {
      stopWatching = watchClock(report);
    });
  }

  return {
    on(event, listener) {
      const entry = { event, listener };
      listeners.add(entry);
      stopWatching ??= watch();
      return () => listeners.delete(entry);
    },
    stop() {
      listeners.clear();
      stopWatching?.();
      stopWatching = null;
    },
  };
}

function watchMonitor({ command, args, readLine }: Monitor, report: Report, onGone: () => void): Off {
  const monitor = spawn(command, args, { stdio: ['ignore', 'pipe', 'ignore'], windowsHide: true });
  const stop = () => {
    process.off('exit', stop);
    monitor.off('close', gone);
    monitor.kill();
  };
  const gone = () => {
    stop();
    onGone();
  };
  process.once('exit', stop);
  monitor.once('close', gone);
  monitor.once('error', (error) => console.warn('[power] No power events of the system:', error.message));
  createInterface({ input: monitor.stdout }).on('line', readLine(report));
  // The monitor must not keep the program alive.
  monitor.unref();
  if (monitor.stdout instanceof Socket) monitor.stdout.unref();
  return stop;
}

const CLOCK_CHECK_MS = 15_000;
const CLOCK_JUMP_MS = 30_000;

/** Detects sleep by a jump of the clock. This only reports the resume, not the suspend. */
function watchClock(report: Report): Off {
  let last = Date.now();
  const timer = setInterval(() => {
    const slept = Date.now() - last > CLOCK_CHECK_MS + CLOCK_JUMP_MS;
    last = Date.now();
    if (slept) report('resume');
  }, CLOCK_CHECK_MS);
  timer.unref();
  return () => clearInterval(timer);
}

/**
 * Desktops report a lock by the session's Lock and Unlock signals, by its LockedHint property, or by both. So an event
 * is reported only when the state changes.
 */
function readLogindSignals(report: Report): (line: string) => void {
  let member = '';
  let property = '';
  let locked: boolean | null = null;

  function setLocked(value: boolean) {
    if (locked === value) return;
    locked = value;
    report(value ? 'lock-screen' : 'unlock-screen');
  }

  return (line) => {
    if (line.startsWith('signal ')) {
      member = /member=(\w+)/.exec(line)?.[1] ?? '';
      if (member === 'Lock' || member === 'Unlock') setLocked(member === 'Lock');
      return;
    }
    property = /^\s*string "(\w+)"$/.exec(line)?.[1] ?? property;
    const value = /\bboolean (true|false)$/.exec(line)?.[1];
    if (!value) return;
    if (member === 'PrepareForSleep') report(value === 'true' ? 'suspend' : 'resume');
    if (member === 'PropertiesChanged' && property === 'LockedHint') setLocked(value === 'true');
  };
}

/** Writes the name of each event. The script ends soon after the program that started it. */
const WINDOWS_EVENTS_SCRIPT = `
$names = @{ Suspend = 'suspend'; Resume = 'resume'; SessionLock = 'lock-screen'; SessionUnlock = 'unlock-screen' }
$system = [Microsoft.Win32.SystemEvents]
Register-ObjectEvent -InputObject $system -EventName PowerModeChanged
Register-ObjectEvent -InputObject $system -EventName SessionSwitch
while (Get-Process -Id ${process.pid} -ErrorAction SilentlyContinue) {
  $happened = Wait-Event -Timeout 30
  if (-not $happened) { continue }
  foreach ($one in @($happened)) {
    $details = $one.SourceEventArgs
    $name = if ($details.Mode) { $names["$($details.Mode)"] } else { $names["$($details.Reason)"] }
    if ($name) { [Console]::Out.WriteLine($name) }
    Remove-Event -EventIdentifier $one.EventIdentifier
  }
}`;

const EVENTS: readonly string[] = ['suspend', 'resume', 'lock-screen', 'unlock-screen'] satisfies PowerEvent[];

const MONITORS: Partial<Record<NodeJS.Platform, Monitor>> = {
  linux: {
    command: 'dbus-monitor',
    args: [
      '--system',
      "type='signal',interface='org.freedesktop.login1.Manager',member='PrepareForSleep'",
      "type='signal',interface='org.freedesktop.login1.Session'",
      "type='signal',interface='org.freedesktop.DBus.Properties',arg0='org.freedesktop.login1.Session'",
    ],
    readLine: readLogindSignals,
  },
  win32: {
    command: 'powershell.exe',
    args: ['-NoProfile', '-Command', WINDOWS_EVENTS_SCRIPT],
    readLine: (report) => (line) => {
      if (EVENTS.includes(line.trim())) report(line.trim() as PowerEvent);
    },
  },
};
