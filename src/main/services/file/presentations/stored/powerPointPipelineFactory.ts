/**
 * Converts a stored presentation to PDF: creates a verified private copy, and then uses PowerPoint, or LibreOffice if
 * PowerPoint has failed. This exists only where PowerPoint can be controlled, because it shows a presentation most
 * accurately.
 */
import type { execFile, spawn } from 'node:child_process';
import { privateTempFolder } from '../../../../../desktop/application/privateFolder.ts';
import type { PresentationPdf } from '../../../../../shared/channels/file.ts';
import { codedError, codeOf } from '../../../../../shared/errors/codedError.ts';
import { localFileStorageService as files } from '../../../storage/localFileStorageService.ts';
import { combinedPresentationConversionError, isPowerPointFallbackError } from '../conversionErrors.ts';
import { findLibreOffice } from '../libreOffice.ts';
import { findPowerPoint, type PowerShellSearch, queuePowerPointConversion } from '../powerPointPdfAutomation.ts';
import type { StartPresentationEngine } from './engine.ts';
import { createBoardDocumentLibreOfficeEngine } from './libreOfficeEngine.ts';
import { createBoardDocumentPowerPointEngine } from './powerPointEngine.ts';
import {
  createBoardDocumentPowerPointProcessLauncher,
  createTerminateTree,
  requireScalarEnvironment,
} from './powerPointProcessLauncher.ts';
import { createBoardDocumentPresentationConverter } from './presentationConverter.ts';
import { type PresentationSource, stagePresentationSource } from './presentationSourceStager.ts';

export interface PresentationPipelineOptions {
  platform?: NodeJS.Platform;
  baseEnvironment?: NodeJS.ProcessEnv;
  discoverPowerPoint?: (search: PowerShellSearch) => Promise<string | null>;
  discoverLibreOffice?: () => Promise<string | null>;
  conversionRoot?: string;
  stagingRoot?: string;
  spawnProcess?: typeof spawn;
  executeFile?: typeof execFile;
  taskkillPath?: string;
  /**
   * Counted from the start of PowerPoint, so staging and waiting in the queue don't use it up. If
   * it is undefined, the converter uses `CONVERSION_TIMEOUT_MS`, which is five minutes.
   */
  timeoutMs?: number;
}

export type PresentationPipeline = (
  source: PresentationSource,
) => Promise<Omit<PresentationPdf, 'buffer' | 'name'> & { buffer: Buffer }>;

/**
 * The convert service clears leftovers through these same two functions, so the folders that are
 * cleaned stay the ones that are used. Neither folder may lie inside the other, or the launcher
 * refuses both.
 */
export const defaultConversionRoot = () => privateTempFolder('tarvexbrd-board-document-conversion');
export const defaultStagingRoot = () => privateTempFolder('tarvexbrd-board-document-staging');

export async function createBoardDocumentPowerPointPipelineFactory({
  platform = process.platform,
  baseEnvironment = process.env,
  discoverPowerPoint = findPowerPoint,
  discoverLibreOffice = findLibreOffice,
  conversionRoot = defaultConversionRoot(),
  stagingRoot = defaultStagingRoot(),
  spawnProcess,
  executeFile,
  taskkillPath,
  timeoutMs,
}: PresentationPipelineOptions = {}): Promise<PresentationPipeline> {
  // Without PowerPoint there is no pipeline, even if LibreOffice is installed, because LibreOffice
  // only serves as the fallback.
  const powerShellPath = await discoverPowerPoint({ platform, environment: baseEnvironment });
  if (!powerShellPath) throw codedError('board_document_powerpoint_pipeline_unavailable');

  const terminateTree = createTerminateTree({
    environment: requireScalarEnvironment(baseEnvironment),
    ...(executeFile && { executeFile }),
    ...(taskkillPath && { taskkillPath }),
  });
  // Both engines start and end their processes in the same way, so they share these functions.
  const processes = { terminateTree, ...(spawnProcess && { spawnProcess }) };
  const launchProcess = createBoardDocumentPowerPointProcessLauncher({
    ...processes,
    powerShellPath,
    conversionRoot,
    stagingRoot,
    baseEnvironment,
    platform,
  });
  // Null is acceptable here. PowerPoint then works alone, and an error that would lead to the
  // fallback reports LibreOffice as missing.
  const executablePath = await discoverLibreOffice();
  const convertPresentation = createBoardDocumentPresentationConverter({
    startEngine: createFallbackStartEngine(
      createBoardDocumentPowerPointEngine(launchProcess),
      executablePath ? createBoardDocumentLibreOfficeEngine({ ...processes, executablePath }) : null,
    ),
    conversionRoot,
    ...(timeoutMs !== undefined && { timeoutMs }),
  });

  return async (source) => {
    // The copy is made before the conversion joins the queue, so several copies can exist while
    // their conversions wait.
    const staged = await stagePresentationSource(source, stagingRoot);
    // The inner disposal removes the job folder once the PDF has been read into memory, and the
    // outer one then removes the staged copy. A LibreOffice fallback runs inside the same queued
    // call, so it also holds the place in the queue.
    return withDisposal(staged, async ({ filePath, hasMissingLinks }) =>
      // PowerPoint runs only once per user, and each script restores the settings that it has found.
      withDisposal(
        await queuePowerPointConversion(() => convertPresentation(filePath)),
        async ({ pdfFilePath, converter, fallbackReason = null }) => ({
          buffer: await files.readFile(pdfFilePath),
          converter,
          fallbackReason,
          hasMissingLinks,
        }),
      ),
    );
  };
}

/**
 * If both the work and the cleanup fail, the error of the work is thrown. If only the cleanup fails, that error is
 * thrown, because private files may remain.
 */
async function withDisposal<Job extends { dispose(): Promise<void> }, Result>(
  job: Job,
  work: (job: Job) => Promise<Result>,
): Promise<Result> {
  let result: Result;
  try {
    // The wait is essential. Without it, `dispose` would delete the files while the work is still
    // using them.
    result = await work(job);
  } catch (error) {
    await job.dispose().catch((cause: unknown) => console.warn('[document-import] a copy was not removed:', cause));
    throw error;
  }
  // Outside the `try`, so that a failed cleanup reaches the caller directly and isn't followed by
  // a second attempt to dispose.
  await job.dispose();
  return result;
}

/** Both programs share one deadline, and `terminate` ends the one that is running. */
export function createFallbackStartEngine(
  startPowerPoint: StartPresentationEngine,
  startLibreOffice: StartPresentationEngine | null,
): StartPresentationEngine {
  return (request) => {
    // Replaced when LibreOffice takes over. `terminate` reads it at the time of the call and so
    // reaches the program that is running then.
    let active = startPowerPoint(request);
    let isTerminated = false;

    async function fallBack(powerPointError: unknown) {
      // Ending PowerPoint makes its promise fail too. Without the flag, that failure could start
      // LibreOffice after the deadline. Errors that don't qualify for the fallback are passed on
      // unchanged.
      if (isTerminated || !isPowerPointFallbackError(powerPointError)) throw powerPointError;
      try {
        if (!startLibreOffice) throw codedError('drawing_ppt_libreoffice_missing');
        active = startLibreOffice(request);
        return { ...(await active.completion), fallbackReason: codeOf(powerPointError) };
      } catch (error) {
        // A missing LibreOffice also ends up here, so the message names both causes, as in
        // `drawing_ppt_conversion_failed:powerpoint=drawing_ppt_powerpoint_open_failed;fallback=drawing_ppt_libreoffice_missing`.
        throw combinedPresentationConversionError('drawing_ppt_conversion_failed', powerPointError, error);
      }
    }

    return {
      completion: active.completion.catch(fallBack),
      terminate() {
        // Set before the process is ended, so that `fallBack` already sees it when PowerPoint
        // fails as a result.
        isTerminated = true;
        return active.terminate();
      },
    };
  };
}
