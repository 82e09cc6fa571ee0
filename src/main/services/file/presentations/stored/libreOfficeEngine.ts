/*
 * Runs LibreOffice as a child process that exports one presentation to PDF, and hands back a
 * promise for the result with a way to end the run. The preparation is asynchronous, so the end
 * can be requested before a process exists, and a shared flag covers that gap. The exported file
 * is checked first and then moved to the path that the caller expects.
 */
import { spawn } from 'node:child_process';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import { localFileStorageService as files } from '../../../storage/localFileStorageService.ts';
import { libreOfficeEnvironment, prepareLibreOfficeExport } from '../libreOffice.ts';
import {
  MAX_OUTPUT_BYTES,
  type PresentationEngineRequest,
  type PresentationEngineResult,
  type StartPresentationEngine,
  superviseProcess,
  type TerminateTree,
} from './engine.ts';

export interface LibreOfficeEngineOptions {
  executablePath: string;
  spawnProcess?: typeof spawn;
  terminateTree: TerminateTree;
}

export function createBoardDocumentLibreOfficeEngine({
  executablePath,
  spawnProcess = spawn,
  terminateTree,
}: LibreOfficeEngineOptions): StartPresentationEngine {
  return (request) => {
    let isTerminated = false;
    let office: ReturnType<typeof superviseProcess> | null = null;

    async function convert({
      jobDirectory,
      sourceFilePath,
      outputPdfPath,
    }: PresentationEngineRequest): Promise<PresentationEngineResult> {
      const { args, pdfPath } = await prepareLibreOfficeExport({
        profile: files.join(jobDirectory, 'libreoffice-profile'),
        outputFolder: files.join(jobDirectory, 'libreoffice-output'),
        sourcePath: sourceFilePath,
      });
      const env = await libreOfficeEnvironment();
      // Without this check, a `terminate` call during the preparation would find no process to
      // end, and LibreOffice would start afterwards.
      if (isTerminated) throw codedError('drawing_ppt_conversion_process_failed');
      office = superviseProcess(
        spawnProcess(executablePath, args, { stdio: 'ignore', windowsHide: true, env }),
        terminateTree,
      );
      const end = await office.ended.catch((cause: unknown) => {
        throw codedError('drawing_ppt_conversion_process_failed', { cause });
      });
      // The flag matters when the process exits with 0 just as it is being ended. A process ended
      // by a signal has the exit code null and is refused as well.
      if (isTerminated || end.exitCode !== 0) throw codedError('drawing_ppt_conversion_process_failed');
      await requirePdfFile(pdfPath);
      await files.rename(pdfPath, outputPdfPath);
      return { converter: 'libreoffice' };
    }

    return {
      completion: convert(request),
      async terminate() {
        isTerminated = true;
        await office?.terminate();
      },
    };
  };
}

/**
 * LibreOffice can exit with 0 without writing a file, so the exit code alone proves nothing.
 * Because `lstat` doesn't follow links, a symbolic link is refused too.
 */
async function requirePdfFile(path: string): Promise<void> {
  const status = await files.lstat(path).catch((cause: unknown) => {
    throw codedError('drawing_ppt_conversion_output_missing', { cause });
  });
  if (!status.isFile() || status.size < 1) throw codedError('drawing_ppt_conversion_output_invalid');
  if (status.size > MAX_OUTPUT_BYTES) throw codedError('drawing_ppt_converted_pdf_safety_limit_exceeded');
}
