/**
 * Starts the Windows PowerShell process in which PowerPoint exports one presentation. The process gets only the
 * environment variables that Windows programs need, and only paths in the two private folders of the conversion.
 */
import { execFile, spawn } from 'node:child_process';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import { isUuid } from '../../../../../shared/records/shapes.ts';
import { localFileStorageService as files } from '../../../storage/localFileStorageService.ts';
import { codeReportedByScript, POWERSHELL_ARGUMENTS, scriptEnvironment } from '../powerPointPdfAutomation.ts';
import { type PresentationEngineRequest, type ProcessEnd, superviseProcess, type TerminateTree } from './engine.ts';

export interface PowerPointLauncherOptions {
  powerShellPath: string;
  conversionRoot: string;
  stagingRoot: string;
  baseEnvironment?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
  spawnProcess?: typeof spawn;
  terminateTree: TerminateTree;
}

export interface PowerPointProcessCompletion extends ProcessEnd {
  /** The error code from the script. */
  nativeCode: string | null;
}

export interface PowerPointProcessExecution {
  completion: Promise<PowerPointProcessCompletion>;
  terminate(): Promise<void>;
}

export type LaunchPowerPointProcess = (
  request: Pick<PresentationEngineRequest, 'sourceFilePath' | 'outputPdfPath'>,
) => PowerPointProcessExecution;

/**
 * The script reports a short error code, so only the beginning of its standard error is kept.
 */
export const STDERR_LIMIT_BYTES = 512;
/**
 * This list decides both which variables are passed on and how their names are spelled.
 */
export const SAFE_ENVIRONMENT_KEYS: readonly string[] = [
  ...['ALLUSERSPROFILE', 'APPDATA', 'CommonProgramFiles', 'CommonProgramFiles(x86)', 'CommonProgramW6432'],
  ...['HOMEDRIVE', 'HOMEPATH', 'LOCALAPPDATA', 'PATH', 'PATHEXT', 'ProgramData', 'ProgramFiles', 'ProgramFiles(x86)'],
  ...['ProgramW6432', 'PUBLIC', 'SystemDrive', 'SystemRoot', 'TEMP', 'TMP', 'USERPROFILE', 'WINDIR'],
];

const TOOL_OUTPUT_BYTES = 1_024;

export function createBoardDocumentPowerPointProcessLauncher({
  powerShellPath,
  conversionRoot,
  stagingRoot,
  baseEnvironment = process.env,
  platform = process.platform,
  spawnProcess = spawn,
  terminateTree,
}: PowerPointLauncherOptions): LaunchPowerPointProcess {
  const environment = requireScalarEnvironment(baseEnvironment);
  const roots = [conversionRoot, stagingRoot];
  // Checked in both directions, because either folder could contain the other. Two equal folders
  // also count as overlapping. For example, `staging/conversion` is refused next to `staging`.
  const areApart = !isInside(conversionRoot, stagingRoot) && !isInside(stagingRoot, conversionRoot);
  if (!roots.every(isResolvedPath) || !areApart) throw codedError('board_document_powerpoint_process_root_invalid');
  // Thrown when the launcher is created, and therefore before any presentation is copied.
  if (platform !== 'win32') throw codedError('board_document_powerpoint_process_dependency_invalid');

  // The output must be `converted.pdf` in a folder with a UUID as its name, directly in the
  // conversion root. Job folder names and the file name in the converter must keep to this form.
  // The source may lie at any depth in the staging root.
  function requirePaths({ sourceFilePath, outputPdfPath }: Parameters<LaunchPowerPointProcess>[0]): void {
    const jobFolder = files.dirname(outputPdfPath);
    const isOutputSound =
      isResolvedPath(outputPdfPath) &&
      files.basename(outputPdfPath) === 'converted.pdf' &&
      isUuid(files.basename(jobFolder)) &&
      files.dirname(jobFolder) === conversionRoot;
    // The root itself is excluded separately, because `isInside` accepts it and its name could end
    // in `.pptx`.
    const isSourceSound =
      isResolvedPath(sourceFilePath) &&
      /\.pptx?$/i.test(sourceFilePath) &&
      sourceFilePath !== stagingRoot &&
      isInside(stagingRoot, sourceFilePath);
    if (!isOutputSound || !isSourceSound) throw codedError('board_document_powerpoint_process_descriptor_invalid');
  }

  return (request) => {
    requirePaths(request);
    // The two paths travel as environment variables, so they need no quoting on the command line.
    // They are spread last and win over inherited variables of the same name.
    const child = spawnProcess(powerShellPath, POWERSHELL_ARGUMENTS, {
      env: { ...environment, ...scriptEnvironment(request.sourceFilePath, request.outputPdfPath) },
      stdio: ['ignore', 'ignore', 'pipe'],
      windowsHide: true,
    });
    let standardError = Buffer.alloc(0);
    child.stderr?.on('data', (piece: Buffer) => {
      // Keep reading, because PowerShell would otherwise block on a full pipe.
      if (standardError.length >= STDERR_LIMIT_BYTES) return;
      // With 500 bytes held, a piece of 100 bytes makes 600, which is cut to 512. Later pieces are
      // read and dropped.
      standardError = Buffer.concat([standardError, piece]).subarray(0, STDERR_LIMIT_BYTES);
    });
    const { ended, terminate } = superviseProcess(child, terminateTree);
    // The code is extracted only after the process has closed, when the collected text is
    // complete. If the process can't be launched, `ended` rejects and there is no code to read.
    return {
      completion: ended.then((end) => ({ ...end, nativeCode: codeReportedByScript(standardError.toString('utf8')) })),
      terminate,
    };
  };
}

/**
 * Converts names to one spelling, because Windows ignores upper and lower case in them, and programs use different
 * spellings.
 */
export function requireScalarEnvironment(environment: NodeJS.ProcessEnv): Record<string, string> {
  const values = new Map<string, string | undefined>();
  for (const [name, value] of Object.entries(environment)) {
    // If two names differ only in case, the first one wins. An environment with `Path` and
    // `SYSTEMROOT` comes out with `PATH` and `SystemRoot`.
    if (!values.has(name.toLowerCase())) values.set(name.toLowerCase(), value);
  }
  const kept = SAFE_ENVIRONMENT_KEYS.map((name) => [name, values.get(name.toLowerCase())]);
  // Listed names that the environment lacks have no value here and are left out.
  return Object.fromEntries(kept.filter(([, value]) => typeof value === 'string'));
}

/**
 * Ends the whole process tree. Ending only PowerShell or the launcher of LibreOffice would leave the office program
 * running.
 */
export function createTerminateTree({
  environment,
  executeFile = execFile,
  taskkillPath = defaultTaskkillPath(environment),
}: {
  environment: Record<string, string>;
  executeFile?: typeof execFile;
  taskkillPath?: string;
}): TerminateTree {
  return (pid, graceMs) => {
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    // The grace period also limits the tool itself. If it takes longer, it is killed, the callback
    // gets an error, and the termination counts as failed.
    const options = { env: environment, maxBuffer: TOOL_OUTPUT_BYTES, timeout: graceMs, windowsHide: true };
    executeFile(taskkillPath, ['/PID', String(pid), '/T', '/F'], options, (cause) => {
      if (cause) reject(codedError('board_document_powerpoint_process_termination_failed', { cause }));
      else resolve();
    });
    return promise;
  };
}

/**
 * A full path under the Windows folder avoids a search through PATH. The property must be spelled
 * `SystemRoot`, which `requireScalarEnvironment` ensures.
 */
function defaultTaskkillPath({ SystemRoot }: Record<string, string>): string {
  if (!SystemRoot || !files.isAbsolute(SystemRoot)) {
    throw codedError('board_document_powerpoint_taskkill_dependency_invalid');
  }
  return files.join(SystemRoot, 'System32', 'taskkill.exe');
}

function isResolvedPath(path: string): boolean {
  // Comparing with the resolved form refuses paths with `..` segments or a trailing separator, so
  // the later comparisons of folders can work on plain strings.
  return files.isAbsolute(path) && files.resolve(path) === path;
}

/** Returns true also for the folder itself. */
function isInside(folder: string, path: string): boolean {
  const relative = files.relative(folder, path);
  // The separator is part of the test so that a folder named `..data` still counts as inside. On
  // Windows, the relative path between two drives is absolute, which the last condition refuses.
  return relative !== '..' && !relative.startsWith(`..${files.sep}`) && !files.isAbsolute(relative);
}
