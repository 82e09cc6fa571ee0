/*
 * Tests the search for PowerShell, the call that starts it, the queue around it and the choice
 * between PowerPoint and LibreOffice. Shell scripts in a temporary folder replace both programs,
 * so real processes run and their exit status, error output and written files decide the result.
 * Each test gets a new folder with a small deck, and each conversion test creates its own queue,
 * because a timeout blocks a queue for later work.
 */
import type { execFile } from 'node:child_process';
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { unzipSync, zipSync } from 'fflate';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import {
  createPowerPointQueue,
  executePowerPoint,
  findPowerPoint,
  POWERSHELL_ARGUMENTS,
  windowsPowerShellCandidates,
} from './powerPointPdfAutomation.ts';
import { convertPresentationToPdf } from './presentationPdfConversion.ts';

/**
 * A real ZIP archive with one empty entry, so code that unpacks the deck can read it.
 */
const DECK = Buffer.from(zipSync({ 'ppt/presentation.xml': new Uint8Array() }));
let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvexbrd-powerpoint-'));
  writeFileSync(join(folder, 'Deck.pptx'), DECK);
});
afterEach(() => rmSync(folder, { recursive: true }));

/** Creates a program that ignores its arguments, because Windows PowerShell doesn't exist here. */
function program(name: string, work: string): string {
  const path = join(folder, name);
  writeFileSync(path, `#!/bin/sh\n${work}\n`);
  chmodSync(path, 0o755);
  return path;
}
/**
 * The shell's printf turns each %% into one %, so the file starts with %PDF-1.7 and ends with
 * %%EOF. Both paths come from the environment, since the script ignores its arguments.
 */
const WRITE_PDF = 'printf "%%PDF-1.7 %s %%%%EOF" "$SORN_PPT_SOURCE" > "$SORN_PPT_OUTPUT"';

it('finds Windows PowerShell in the first existing system folder', async () => {
  const powerShell = (root: string) => `${root}\\System32\\WindowsPowerShell\\v1.0\\powershell.exe`;
  // Both variables name the same folder, apart from case and the final backslash. They must give
  // one candidate, followed by the default on drive C.
  const environment = { SystemRoot: 'D:\\WINDOWS\\', WINDIR: 'd:\\windows\\' };
  expect(windowsPowerShellCandidates('win32', environment)).toEqual(['D:\\WINDOWS', 'C:\\Windows'].map(powerShell));
  const exists = async (path: string) => path.startsWith('C:');
  expect(await findPowerPoint({ platform: 'win32', environment, exists })).toBe(powerShell('C:\\Windows'));
  // Every path exists here, so the null comes from the platform alone.
  expect(await findPowerPoint({ platform: 'darwin', environment, exists: async () => true })).toBeNull();
});

it('passes file names outside the command line', async () => {
  const calls: unknown[][] = [];
  // Calls the callback, which is the last argument, with null at once, as if the program had ended
  // without an error.
  const executeFile = ((...call: unknown[]) => {
    calls.push(call);
    (call.at(-1) as (error: null) => void)(null);
  }) as unknown as typeof execFile;
  // In a PowerShell command, the quote would end a string and the semicolon would start a new
  // command. The arguments must therefore equal the constant, with the name only in the
  // environment.
  const sourcePath = "C:\\'; Remove-Item.pptx";
  await executePowerPoint({ powerShellPath: 'powershell.exe', sourcePath, outputPath: 'a.pdf', executeFile });
  expect(calls[0]?.slice(0, 2)).toEqual(['powershell.exe', POWERSHELL_ARGUMENTS]);
  expect(calls[0]?.[2]).toMatchObject({ env: { SORN_PPT_SOURCE: sourcePath, SORN_PPT_OUTPUT: 'a.pdf' } });
});

// The reason is read from the error output: the second script prints a code with a full stop, and
// the result has it without. The third prints nothing and gets the general code.
it.each([
  ['exports with PowerPoint', WRITE_PDF, { converter: 'powerpoint', fallbackReason: null }],
  [
    'exports with LibreOffice what PowerPoint cannot open',
    'echo "drawing_ppt_powerpoint_open_failed." >&2; exit 1',
    { converter: 'libreoffice', fallbackReason: 'drawing_ppt_powerpoint_open_failed' },
  ],
  [
    'exports with LibreOffice if PowerPoint fails without a reason',
    'exit 1',
    { converter: 'libreoffice', fallbackReason: 'drawing_ppt_powerpoint_conversion_failed' },
  ],
])('%s', async (_name, work, expected) => {
  const converted = await convertPresentationToPdf(
    { jobFolder: folder, filePath: join(folder, 'Deck.pptx') },
    {
      findPowerPoint: async () => program('powershell.exe', work),
      // The script writes to a fixed path, so this case depends on the folder name of the first
      // LibreOffice attempt and on the PDF keeping the deck's name.
      findLibreOffice: async () =>
        program('soffice', `printf "%%PDF- %%%%EOF" > "${folder}/libreoffice-output-1/Deck.pdf"`),
      serialize: createPowerPointQueue(),
      stableMs: 10,
    },
  );
  expect(converted).toMatchObject({ name: 'Deck.pdf', ...expected });
});

it('refuses later conversions after a timeout, including waiting ones', async () => {
  const serialize = createPowerPointQueue();
  const started: string[] = [];
  const conversion = (name: string, work: string, options = {}) =>
    serialize(() => {
      // Recorded inside the queued work, so the list shows what the queue really started.
      started.push(name);
      const powerShellPath = program(name, work);
      return executePowerPoint({ powerShellPath, sourcePath: 'a', outputPath: 'b', ...options });
    }).catch(codeOf);
  // All three are queued at once. In the second, exec replaces the shell with sleep, so ending the
  // process at the timeout leaves no sleep running behind it.
  const results = await Promise.all([
    conversion('fails', 'echo drawing_ppt_powerpoint_export_failed >&2; exit 1'),
    conversion('hangs', 'exec sleep 600', { timeoutMs: 300 }),
    conversion('waits', 'exit 0'),
  ]);
  expect(results).toEqual([
    'drawing_ppt_powerpoint_export_failed',
    'drawing_ppt_powerpoint_timeout',
    'drawing_ppt_powerpoint_timeout',
  ]);
  // The third script would have succeeded, but its work was not started: it got the timeout code
  // of the one before it.
  expect(started).toEqual(['fails', 'hangs']);
});

// The first two codes permit the fallback, and the missing LibreOffice then decides the combined
// code. The third is not a fallback code, so it reaches the caller unchanged.
it.each([
  ['drawing_ppt_powerpoint_unavailable', 'drawing_ppt_converter_unavailable'],
  ['drawing_ppt_powerpoint_export_failed', 'drawing_ppt_conversion_failed'],
  ['drawing_ppt_powerpoint_security_restore_failed', 'drawing_ppt_powerpoint_security_restore_failed'],
])('reports %s as %s without LibreOffice', async (reported, code) => {
  const converting = convertPresentationToPdf(
    { jobFolder: folder, filePath: join(folder, 'Deck.pptx') },
    {
      findPowerPoint: async () => 'powershell.exe',
      findLibreOffice: async () => null,
      runPowerPoint: async () => {
        throw codedError(reported);
      },
      serialize: createPowerPointQueue(),
    },
  );
  // The combined message contains the PowerPoint code after "powerpoint=", so one check fits all
  // three rows.
  await expect(converting).rejects.toMatchObject({ code, message: expect.stringContaining(reported) });
  // Compares the unpacked entries, not the archive bytes: the deck must keep its content after a
  // failure, even if it was packed again.
  expect(unzipSync(readFileSync(join(folder, 'Deck.pptx')))).toEqual(unzipSync(DECK));
});
