/** Exports a presentation as PDF with the installed office programs: PowerPoint, or else LibreOffice. */
import { setTimeout as wait } from 'node:timers/promises';
import type { PresentationPdf } from '../../../../shared/channels/file.ts';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { startProcessGroup } from '../../../utils/processGroup.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import {
  combinedPresentationConversionError,
  isPowerPointFallbackError,
  isRetryablePptConversionError,
} from './conversionErrors.ts';
import * as libreOffice from './libreOffice.ts';
import * as powerPoint from './powerPointPdfAutomation.ts';
import { makePresentationSafe } from './safePresentation.ts';

export interface PresentationConversion {
  /** A folder for this conversion only. The caller deletes it. */
  jobFolder: string;
  /** A copy in this folder. Links to other files are removed from it. */
  filePath: string;
}

/**
 * The functions here replace the real programs and the shared queue, so a conversion can run
 * without either program installed. Each finder returns null when its program is absent.
 */
export interface ConversionOptions {
  findPowerPoint?: () => Promise<string | null>;
  findLibreOffice?: () => Promise<string | null>;
  runPowerPoint?: typeof powerPoint.executePowerPoint;
  serialize?: powerPoint.PowerPointQueue;
  /** The time for all attempts with LibreOffice together. */
  timeoutMs?: number;
  stableMs?: number;
}

const PPT_CONVERSION_TIMEOUT_MS = 5 * 60_000;
/**
 * Checked at each poll, so a file that grows past 512 MiB ends the wait before it is read into
 * memory.
 */
const PPT_CONVERTED_PDF_MAX_BYTES = 512 * 1024 * 1024;
const OUTPUT_POLL_MS = 100;
const OUTPUT_STABLE_MS = 1_000;
/** How long to wait for the file after the program has ended. */
const MISSING_WAIT_MS = 5_000;
const ATTEMPTS = 2;
const RETRY_DELAY_MS = 300;
/**
 * The end marker is searched for in this many last bytes, so that bytes after it do not make a PDF
 * invalid.
 */
const PDF_END_BYTES = 4_096;

type ExportedPdf = Omit<PresentationPdf, 'hasMissingLinks'>;

export async function convertPresentationToPdf(
  conversion: PresentationConversion,
  options: ConversionOptions = {},
): Promise<PresentationPdf> {
  // This must come before the export: it changes the copy in place, and both programs then open
  // that same copy. If it throws, no program is started.
  const hasMissingLinks = await makePresentationSafe(conversion.filePath);
  return { ...(await exportWithInstalledProgram(conversion, options)), hasMissingLinks };
}

/**
 * Tries PowerPoint first and goes on to LibreOffice if PowerShell was not found or the error
 * permits a fallback. The PowerPoint error is kept until the end, so that it can become the
 * fallback reason or part of a combined error.
 */
async function exportWithInstalledProgram(
  conversion: PresentationConversion,
  options: ConversionOptions,
): Promise<ExportedPdf> {
  const { findPowerPoint = powerPoint.findPowerPoint, findLibreOffice = libreOffice.findLibreOffice } = options;
  let powerPointError: unknown = null;
  const powerShellPath = await findPowerPoint();
  if (powerShellPath) {
    try {
      return await convertPptWithPowerPoint(powerShellPath, conversion, options);
    } catch (error) {
      // Other errors end the conversion here, and LibreOffice is not even searched for.
      if (!isPowerPointFallbackError(error)) throw error;
      console.warn('[document-import] PowerPoint conversion failed; using LibreOffice fallback:', codeOf(error));
      powerPointError = error;
    }
  }

  const program = await findLibreOffice();
  if (!program) {
    // PowerShell can be present without PowerPoint. If the script reported "unavailable", or
    // PowerShell was not found, no converter exists at all; after another PowerPoint error, one
    // exists but failed.
    const isAnyInstalled = powerPointError && codeOf(powerPointError) !== 'drawing_ppt_powerpoint_unavailable';
    throw combinedPresentationConversionError(
      isAnyInstalled ? 'drawing_ppt_conversion_failed' : 'drawing_ppt_converter_unavailable',
      powerPointError,
      codedError('drawing_ppt_libreoffice_missing'),
    );
  }
  try {
    // Replaces the null from the LibreOffice export with the code of the earlier PowerPoint error,
    // if there was one.
    return { ...(await convertPptToPdf(program, conversion, options)), fallbackReason: codeOf(powerPointError) };
  } catch (error) {
    if (!powerPointError) throw error;
    throw combinedPresentationConversionError('drawing_ppt_conversion_failed', powerPointError, error);
  }
}

async function convertPptWithPowerPoint(
  powerShellPath: string,
  { jobFolder, filePath }: PresentationConversion,
  {
    runPowerPoint = powerPoint.executePowerPoint,
    serialize = powerPoint.serializePowerPointConversion,
    stableMs,
  }: ConversionOptions,
): Promise<ExportedPdf> {
  // The whole job is queued, including reading the PDF and removing the folder, so the next
  // presentation starts only after this one is finished.
  return serialize(async () => {
    const output = await files.ensureDir(files.join(jobFolder, 'powerpoint-output'));
    const outputPath = files.join(output, `${files.basename(filePath, files.extname(filePath))}.pdf`);
    try {
      await runPowerPoint({ powerShellPath, sourcePath: filePath, outputPath });
      // The deadline starts after PowerPoint has ended, so a long export does not shorten the wait
      // for its file.
      const buffer = await readConvertedPdf(outputPath, { deadline: Date.now() + MISSING_WAIT_MS, stableMs });
      return { buffer, name: files.basename(outputPath), converter: 'powerpoint', fallbackReason: null };
    } finally {
      await files.removeDir(output).catch(() => {}); // The caller deletes the whole job folder.
    }
  });
}

async function convertPptToPdf(
  program: string,
  conversion: PresentationConversion,
  { timeoutMs = PPT_CONVERSION_TIMEOUT_MS, stableMs }: ConversionOptions,
): Promise<ExportedPdf> {
  // One deadline covers both attempts and the pause between them. With the default of five
  // minutes, a first attempt that fails after four leaves the second less than one.
  const deadline = Date.now() + timeoutMs;
  // The loop has no end condition because each pass returns, throws or waits for the next attempt.
  // The last attempt always throws its error.
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await runLibreOffice(conversion, { program, attempt, deadline, stableMs });
    } catch (error) {
      const isOver = attempt === ATTEMPTS || Date.now() >= deadline;
      if (isOver || !isRetryablePptConversionError(error)) throw error;
      await wait(Math.min(RETRY_DELAY_MS, deadline - Date.now()));
    }
  }
}

interface OutputWait {
  deadline: number;
  stableMs?: number | undefined;
}

async function runLibreOffice(
  { jobFolder, filePath }: PresentationConversion,
  { program, attempt, deadline, stableMs }: OutputWait & { program: string; attempt: number },
): Promise<ExportedPdf> {
  // Each attempt has its own output folder and profile, so files left by a failed first attempt
  // cannot affect the second.
  const outputFolder = files.join(jobFolder, `libreoffice-output-${attempt}`);
  const profile = files.join(jobFolder, `libreoffice-profile-${attempt}`);
  const { args, pdfPath } = await libreOffice.prepareLibreOfficeExport({ profile, outputFolder, sourcePath: filePath });
  const office = startProcessGroup(program, args, await libreOffice.libreOfficeEnvironment());
  // At least 1 ms, because preparing the export may already have used up the time. The program is
  // then ended almost at once.
  const timeout = setTimeout(office.kill, Math.max(1, deadline - Date.now()));
  try {
    // An exit with an error counts as a failure only if there is no PDF. If there is one, the
    // checks below decide whether it is usable.
    await office.exited.catch(async (cause: unknown) => {
      // Some versions exit with an error after a successful export.
      if (!(await files.exists(pdfPath))) throw codedError('drawing_ppt_conversion_process_failed', { cause });
    });
    const buffer = await readConvertedPdf(pdfPath, { deadline, stableMs });
    return { buffer, name: files.basename(pdfPath), converter: 'libreoffice', fallbackReason: null };
  } finally {
    clearTimeout(timeout);
    // Also needed after success, because processes started by the program can outlive it and would
    // still use the folder that is removed next.
    office.kill();
    await files.removeDir(outputFolder).catch(() => {}); // The caller deletes the whole job folder.
  }
}

async function readConvertedPdf(pdfPath: string, output: OutputWait): Promise<Buffer> {
  await waitForConvertedPdf(pdfPath, output);
  const bytes = await files.readFile(pdfPath);
  // An export that was cut off can have a correct start, so the end marker is required too.
  const isWhole = bytes.toString('latin1', 0, 5) === '%PDF-' && bytes.subarray(-PDF_END_BYTES).includes('%%EOF');
  if (!isWhole) throw codedError('drawing_ppt_conversion_output_invalid');
  return bytes;
}

/** Waits until the file stops growing, because the program may pass its work to another process and exit. */
async function waitForConvertedPdf(
  pdfPath: string,
  { deadline, stableMs = OUTPUT_STABLE_MS }: OutputWait,
): Promise<void> {
  const startedAt = Date.now();
  // The last size seen and when it was first seen. Size 0 stands for a missing or empty file.
  let seen = { size: 0, since: 0 };
  // While there is no content, the wait ends after MISSING_WAIT_MS. Once the file has content,
  // only the deadline limits it, so a large file may take longer to write.
  while (Date.now() <= deadline && (seen.size > 0 || Date.now() - startedAt <= MISSING_WAIT_MS)) {
    const status = (await files.exists(pdfPath)) ? await files.stat(pdfPath) : null;
    if (status && (!status.isFile() || status.size > PPT_CONVERTED_PDF_MAX_BYTES)) {
      throw codedError('drawing_ppt_converted_pdf_safety_limit_exceeded');
    }
    const size = status?.size ?? 0;
    // With the default of 1,000 ms, a file that reaches its final size at 300 ms is accepted at
    // the first poll from 1,300 ms on. Growth at 900 ms would move that to 1,900 ms.
    if (size > 0 && size === seen.size && Date.now() - seen.since >= stableMs) return;
    if (size !== seen.size) seen = { size, since: Date.now() };
    await wait(OUTPUT_POLL_MS);
  }
  throw codedError('drawing_ppt_conversion_output_missing');
}
