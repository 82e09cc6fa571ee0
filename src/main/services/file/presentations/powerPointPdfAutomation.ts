/**
 * Exports a presentation as PDF with Microsoft PowerPoint, which only Windows PowerShell can control without a window.
 */
import { type ExecFileException, execFile } from 'node:child_process';
import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import { POWERPOINT_AUTOMATION_SCRIPT } from './powerPointScript.ts';

export interface PowerShellSearch {
  platform?: NodeJS.Platform;
  environment?: NodeJS.ProcessEnv;
  exists?: (path: string) => Promise<boolean>;
}

export interface PowerPointExport {
  powerShellPath: string;
  sourcePath: string;
  /** The folder must exist. */
  outputPath: string;
  timeoutMs?: number;
  executeFile?: typeof execFile;
}

export const POWERPOINT_CONVERSION_TIMEOUT_MS = 5 * 60_000;
export const POWERSHELL_ARGUMENTS: readonly string[] = Object.freeze([
  ...['-NoLogo', '-NoProfile', '-NonInteractive', '-STA'],
  ...['-EncodedCommand', Buffer.from(POWERPOINT_AUTOMATION_SCRIPT, 'utf16le').toString('base64')],
]);

const POWERSHELL = '\\System32\\WindowsPowerShell\\v1.0\\powershell.exe';
const REPORTED_CODE = /drawing_ppt_powerpoint_[a-z_]+/;
/**
 * After these errors, PowerPoint may still be busy or have changed settings. Using it again could damage the user's
 * open files.
 */
const BLOCKING_CODES = ['drawing_ppt_powerpoint_timeout', 'drawing_ppt_powerpoint_security_restore_failed'];

export function windowsPowerShellCandidates(platform: NodeJS.Platform, environment: NodeJS.ProcessEnv): string[] {
  if (platform !== 'win32') return [];
  const roots = new Map<string, string>();
  for (const root of [environment.SystemRoot, environment.WINDIR, 'C:\\Windows']) {
    if (root && !roots.has(root.toLowerCase())) roots.set(root.toLowerCase(), root);
  }
  return [...roots.values()].map((root) => `${root.replace(/[\\/]+$/, '')}${POWERSHELL}`);
}

/** Returns null without Windows PowerShell. Whether PowerPoint is installed is known only after running the script. */
export async function findPowerPoint({
  platform = process.platform,
  environment = process.env,
  exists = files.exists,
}: PowerShellSearch = {}): Promise<string | null> {
  for (const path of windowsPowerShellCandidates(platform, environment)) if (await exists(path)) return path;
  return null;
}

/** Returns the two paths for the script. It opens only the private copy, never the user's file. */
export function scriptEnvironment(sourcePath: string, outputPath: string) {
  return { SORN_PPT_SOURCE: sourcePath, SORN_PPT_OPEN_SOURCE: '', SORN_PPT_OUTPUT: outputPath };
}

export function codeReportedByScript(standardError: string): string | null {
  return REPORTED_CODE.exec(standardError)?.[0] ?? null;
}

export function executePowerPoint({
  powerShellPath,
  sourcePath,
  outputPath,
  timeoutMs = POWERPOINT_CONVERSION_TIMEOUT_MS,
  executeFile = execFile,
}: PowerPointExport): Promise<void> {
  const env = { ...process.env, ...scriptEnvironment(sourcePath, outputPath) };
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  executeFile(
    powerShellPath,
    POWERSHELL_ARGUMENTS,
    { env, timeout: timeoutMs, windowsHide: true },
    (error, _output, standardError) => {
      if (error) reject(codedError(failureCode(error, standardError), { cause: error }));
      else resolve();
    },
  );
  return promise;
}

/** Prefers the error code of the script to the exit status of the process. */
function failureCode({ killed, code }: ExecFileException, standardError: string): string {
  const wasTooSlow = killed || String(code) === 'ETIMEDOUT';
  return (
    codeReportedByScript(standardError) ??
    (wasTooSlow ? 'drawing_ppt_powerpoint_timeout' : 'drawing_ppt_powerpoint_conversion_failed')
  );
}

export type PowerPointQueue = <Result>(conversion: () => Promise<Result>) => Promise<Result>;

const queue = createKeyedQueue();

/** Runs one conversion at a time. */
export const queuePowerPointConversion: PowerPointQueue = (conversion) => queue.run('', conversion);

/** Also refuses all later conversions after one that may have left PowerPoint in a bad state. */
export function createPowerPointQueue(): PowerPointQueue {
  let blockedBy: string | null = null;
  return (conversion) =>
    queuePowerPointConversion(async () => {
      if (blockedBy) throw codedError(blockedBy);
      try {
        return await conversion();
      } catch (error) {
        const code = codeOf(error);
        if (code && BLOCKING_CODES.includes(code)) blockedBy = code;
        throw error;
      }
    });
}

export const serializePowerPointConversion = createPowerPointQueue();
