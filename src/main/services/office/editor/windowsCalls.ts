/**
 * The functions of Windows that place an editor over a board window. PowerShell calls them, because Node can't, and a
 * native package would have to be built for each version of Windows. These functions have not been tried on Windows yet.
 */
import type { AppWindow, Rect } from '../../../../desktop/contract.ts';
import { type RunProgram, runProgram } from '../../../../desktop/system/program.ts';
import { codedError, messageOf } from '../../../../shared/errors/codedError.ts';
import { windowsPowerShellCandidates } from '../../file/presentations/powerPointPdfAutomation.ts';
import type { WindowCalls } from './boardEmbed.ts';
import type { NativeWindows } from './editorEmbed.ts';

const TIMEOUT_MS = 15_000;
/** Windows doesn't report when a window of another process moves. */
const CHECK_MS = 100;
/** The invisible border on the left, right and bottom, with which users resize a window. */
const BORDER = 8;

const IMPORT_USER32 = `
Add-Type -Namespace Native -Name User32 -MemberDefinition @'
[DllImport("user32.dll")] public static extern bool IsWindow(IntPtr window);
[DllImport("user32.dll")] public static extern IntPtr GetWindow(IntPtr window, uint command);
[DllImport("user32.dll")] public static extern IntPtr SetWindowLongPtrW(IntPtr window, int index, IntPtr value);
'@
$window = [IntPtr][long]$env:EDITOR_WINDOW
$owner = [IntPtr][long]$env:EDITOR_OWNER`;

const IS_WINDOW = `${IMPORT_USER32}
[int][Native.User32]::IsWindow($owner)`;

/** -8 is GWLP_HWNDPARENT, and 4 is GW_OWNER. */
const SET_OWNER = `${IMPORT_USER32}
[void][Native.User32]::SetWindowLongPtrW($window, -8, $owner)
[Native.User32]::GetWindow($window, 4).ToInt64()`;

/** The title of the browser's window changes a moment after that of its page. */
const FIND_WINDOW = `
foreach ($attempt in 1..20) {
  $found = Get-Process | Where-Object { $_.MainWindowTitle.Contains($env:WINDOW_MARK) } | Select-Object -First 1
  if ($found) { $found.MainWindowHandle.ToInt64(); break }
  Start-Sleep -Milliseconds 50
}`;

/** Runs a script that writes a number. Values are passed as environment variables, so they can't change the script. */
async function askPowerShell(run: RunProgram, script: string, environment: Record<string, string>): Promise<number> {
  const [command = ''] = windowsPowerShellCandidates('win32', process.env);
  const encoded = Buffer.from(`$ErrorActionPreference = 'Stop'\n${script}`, 'utf16le').toString('base64');
  const args = ['-NoLogo', '-NoProfile', '-NonInteractive', '-EncodedCommand', encoded];
  const answer = await run(command, args, { environment, signal: AbortSignal.timeout(TIMEOUT_MS) });
  const output = answer?.exitCode === 0 ? answer.output.trim() : '';
  if (!/^\d+$/.test(output)) throw codedError('office_window_call_failed');
  return Number(output);
}

/** The functions for the editor's process. */
export function createUser32(run: RunProgram = runProgram): NativeWindows {
  return {
    isWindow: async (handle) => (await askPowerShell(run, IS_WINDOW, { EDITOR_OWNER: String(handle) })) === 1,
    setOwner: (handle, owner) =>
      askPowerShell(run, SET_OWNER, { EDITOR_WINDOW: String(handle), EDITOR_OWNER: String(owner) }),
  };
}

/** The functions for the process of the boards. */
export function createWindowCalls(run: RunProgram = runProgram): WindowCalls {
  const measured = new WeakMap<AppWindow, { bounds: Rect; zoom: number }>();

  /** Returns whether the page has another place or size than before. */
  async function measure(window: AppWindow): Promise<boolean> {
    const answer = await window.page.evaluate('[screenX, screenY, outerWidth, outerHeight, innerWidth, innerHeight]');
    const [left = 0, top = 0, outerWidth = 0, outerHeight = 0, innerWidth = 1, innerHeight = 0] = answer as number[];
    const width = outerWidth - 2 * BORDER;
    // Only the inner size depends on the zoom of the page.
    const zoom = Math.round((width / innerWidth) * 100) / 100;
    const height = Math.round(innerHeight * zoom);
    const bounds = { x: left + BORDER, y: top + outerHeight - BORDER - height, width, height };
    const hasChanged = JSON.stringify(measured.get(window)) !== JSON.stringify({ bounds, zoom });
    measured.set(window, { bounds, zoom });
    return hasChanged;
  }

  return {
    /** Finds the window by its title, which gets a unique end for a moment. */
    async windowHandle(window) {
      const mark = ` · ${crypto.randomUUID().slice(0, 8)}`;
      try {
        await measure(window);
        await window.page.evaluate(`document.title += ${JSON.stringify(mark)}`);
        return (await askPowerShell(run, FIND_WINDOW, { WINDOW_MARK: mark.slice(-8) })) || null;
      } catch (error) {
        console.warn('[office] the editor gets a window of its own:', messageOf(error));
        return null;
      } finally {
        const restore = `document.title = document.title.replace(${JSON.stringify(mark)}, '')`;
        await window.page.evaluate(restore).catch(() => {}); // The window was closed meanwhile.
      }
    },
    contentBounds: (window) => measured.get(window)?.bounds ?? { x: 0, y: 0, width: 0, height: 0 },
    zoomFactor: (window) => measured.get(window)?.zoom ?? 1,
    onChanged(window, listener) {
      let state = '';
      let isMeasuring = false;
      const timer = setInterval(async () => {
        if (isMeasuring || window.destroyed) return;
        isMeasuring = true;
        // A page that is loading has no answer. Its next measurement follows soon.
        const hasMoved = await measure(window).catch(() => false);
        isMeasuring = false;
        const next = `${window.visible} ${window.minimized}`;
        if (hasMoved || next !== state) listener();
        state = next;
      }, CHECK_MS);
      return () => clearInterval(timer);
    },
  };
}
