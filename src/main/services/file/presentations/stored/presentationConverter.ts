/**
 * Runs one conversion program for one presentation, and accepts only a complete PDF that is finished before the
 * deadline.
 */
import type { Stats } from 'node:fs';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import { localFileStorageService as files } from '../../../storage/localFileStorageService.ts';
import { createJobFolder } from '../jobFolders.ts';
import {
  CONVERSION_TIMEOUT_MS,
  MAX_OUTPUT_BYTES,
  type PresentationEngineExecution,
  type PresentationEngineResult,
  type StartPresentationEngine,
  TERMINATION_GRACE_MS,
} from './engine.ts';

export interface PresentationConverterOptions {
  startEngine: StartPresentationEngine;
  conversionRoot: string;
  timeoutMs?: number;
  graceMs?: number;
}

export interface ConvertedPresentationPdf extends PresentationEngineResult {
  pdfFilePath: string;
  dispose(): Promise<void>;
}

const PDF_HEAD = '%PDF-';
const PDF_END = '%%EOF';
/**
 * The end marker may be followed by a few more bytes, so it is searched for in the last 4 KB
 * instead of being expected at the very end.
 */
const PDF_TAIL_BYTES = 4 * 1024;

export function createBoardDocumentPresentationConverter({
  startEngine,
  conversionRoot,
  timeoutMs = CONVERSION_TIMEOUT_MS,
  graceMs = TERMINATION_GRACE_MS,
}: PresentationConverterOptions) {
  return async function convertPresentation(sourceFilePath: string): Promise<ConvertedPresentationPdf> {
    // Recorded before the program starts, so that a change to the source during the conversion can
    // be noticed.
    const source = fileIdentity(await files.lstat(sourceFilePath));
    const job = await createJobFolder(conversionRoot);
    const pdfFilePath = files.join(job.path, 'converted.pdf');
    try {
      // The engine can throw at once, for example when the launcher refuses a path. It is started
      // inside the `try` so that the job folder is removed in that case too.
      const execution = startEngine({ sourceFilePath, jobDirectory: job.path, outputPdfPath: pdfFilePath });
      const result = await waitForExecution(execution, { timeoutMs, graceMs });
      if (fileIdentity(await files.lstat(sourceFilePath)) !== source) {
        throw codedError('board_document_presentation_conversion_source_changed');
      }
      await validatePdfOutput(pdfFilePath);
      // From here on the caller owns the job folder and must call `dispose` after reading the PDF.
      return { ...result, pdfFilePath, dispose: job.dispose };
    } catch (operationCause) {
      // If the folder can't be removed, this error takes the place of the first one and carries
      // both causes.
      await job.dispose().catch((cause: unknown) => {
        throw codedError('board_document_presentation_conversion_cleanup_uncertain', { cause, operationCause });
      });
      throw operationCause;
    }
  };
}

/**
 * After the deadline, the program gets a short time to end. If it doesn't, this throws a specific error, because the
 * program may still write files.
 */
async function waitForExecution(
  { completion, terminate }: PresentationEngineExecution,
  { timeoutMs, graceMs }: { timeoutMs: number; graceMs: number },
): Promise<PresentationEngineResult> {
  const result = await inTime(completion, timeoutMs);
  // A result is an object, so a null can only mean that the time ran out.
  if (result) return result;
  const uncertain = 'board_document_presentation_conversion_termination_uncertain';
  // Success needs both: `terminate` has finished and the completion has settled. Ending a program
  // usually makes its completion fail, so that failure is ignored here.
  const stopped = Promise.all([terminate(), completion.catch(() => {})]).then(() => true);
  const isStopped = await inTime(stopped, graceMs).catch((cause: unknown) => {
    throw codedError(uncertain, { cause });
  });
  throw codedError(isStopped ? 'board_document_presentation_conversion_timeout' : uncertain);
}

/** Resolves to null if the time runs out first. */
async function inTime<Result>(task: Promise<Result>, ms: number): Promise<Result | null> {
  const { promise: timeout, resolve } = Promise.withResolvers<null>();
  const timer = setTimeout(() => resolve(null), ms);
  // A timer that isn't cleared would keep the process alive until it fires, which could take
  // minutes. If the task fails after losing the race, the race has already handled that rejection.
  return Promise.race([task, timeout]).finally(() => clearTimeout(timer));
}

async function validatePdfOutput(path: string): Promise<void> {
  const status = await files.lstat(path).catch(() => null);
  if (!status?.isFile() || status.size < 1 || status.size > MAX_OUTPUT_BYTES) {
    throw codedError('board_document_presentation_conversion_file_invalid');
  }
  const handle = await files.open(path, 'r');
  try {
    // Decodes only the bytes that were really read. In latin1 each byte becomes one character, so
    // binary content can't disturb the comparison.
    const textAt = async (position: number, length: number) => {
      const { buffer, bytesRead } = await handle.read(Buffer.alloc(length), 0, length, position);
      return buffer.toString('latin1', 0, bytesRead);
    };
    // A file of 1,000 bytes is searched completely, from position 0. One of 10,000 bytes is
    // searched from position 5,904.
    const tailBytes = Math.min(PDF_TAIL_BYTES, status.size);
    const isWhole =
      (await textAt(0, PDF_HEAD.length)) === PDF_HEAD &&
      (await textAt(status.size - tailBytes, tailBytes)).includes(PDF_END);
    if (!isWhole) throw codedError('board_document_presentation_conversion_output_invalid');
    // Compares both the open file and the path with the first status. This notices a file that is
    // still being written and a path that now leads to another file.
    const identities = [await handle.stat(), await files.lstat(path)].map(fileIdentity);
    if (identities.some((identity) => identity !== fileIdentity(status))) {
      throw codedError('board_document_presentation_conversion_output_changed');
    }
  } finally {
    await handle.close();
  }
}

/**
 * The times are included, so a rewrite that keeps the size is noticed as well.
 */
function fileIdentity({ dev, ino, size, mtimeMs, ctimeMs }: Stats): string {
  return [dev, ino, size, mtimeMs, ctimeMs].join('|');
}
