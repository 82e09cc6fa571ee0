/** Turns a presentation into one PDF with the office program of this computer, which runs without a window. */
import { setTimeout as wait } from 'node:timers/promises';
import type { PresentationPdf } from '../../../../shared/channels/file.ts';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { startProcessGroup } from '../../../utils/processGroup.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';

export interface PresentationConversion {
  /** Belongs to this conversion alone; whoever made it removes it. */
  jobFolder: string;
  filePath: string;
}

export interface ConversionOptions {
  findLibreOffice?: () => Promise<string | null>;
  /** Of all attempts together. */
  timeoutMs?: number;
  stableMs?: number;
}

const PPT_CONVERSION_TIMEOUT_MS = 5 * 60_000;
const PPT_CONVERTED_PDF_MAX_BYTES = 512 * 1024 * 1024;
const OUTPUT_POLL_MS = 100;
const OUTPUT_STABLE_MS = 1_000;
/** After the program has ended: a file that is not even begun by then never comes. */
const MISSING_WAIT_MS = 5_000;
const ATTEMPTS = 2;
const RETRY_DELAY_MS = 300;
const PDF_END_BYTES = 4_096;

const OUTPUT_MISSING = 'drawing_ppt_conversion_output_missing';
const OUTPUT_INVALID = 'drawing_ppt_conversion_output_invalid';
const PROCESS_FAILED = 'drawing_ppt_conversion_process_failed';
const RETRYABLE: readonly (string | null)[] = [OUTPUT_MISSING, OUTPUT_INVALID, PROCESS_FAILED];

const WINDOWS_FOLDERS = [
  'C:\\Program Files\\LibreOffice\\program\\',
  'C:\\Program Files (x86)\\LibreOffice\\program\\',
];

/** Presentations come from anybody: nothing in them may run. */
const NO_MACROS = `<?xml version="1.0" encoding="UTF-8"?>
<oor:items xmlns:oor="http://openoffice.org/2001/registry" xmlns:xs="http://www.w3.org/2001/XMLSchema" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance">
<item oor:path="/org.openoffice.Office.Common/Security/Scripting"><prop oor:name="DisableMacrosExecution" oor:op="fuse"><value>true</value></prop></item>
<item oor:path="/org.openoffice.Office.Common/Security/Scripting"><prop oor:name="MacroSecurityLevel" oor:op="fuse"><value>3</value></prop></item>
<item oor:path="/org.openoffice.Office.Common/Security/Scripting"><prop oor:name="BlockUntrustedRefererLinks" oor:op="fuse"><value>true</value></prop></item>
</oor:items>
`;

export async function convertPresentationToPdf(
  conversion: PresentationConversion,
  { findLibreOffice: find = findLibreOffice, timeoutMs = PPT_CONVERSION_TIMEOUT_MS, stableMs }: ConversionOptions = {},
): Promise<PresentationPdf> {
  const program = await find();
  if (!program) {
    const code = 'drawing_ppt_converter_unavailable';
    const reasons = 'powerpoint=drawing_ppt_powerpoint_unavailable;fallback=drawing_ppt_libreoffice_missing';
    throw codedError(code, { message: `${code}:${reasons}` });
  }
  const deadline = Date.now() + timeoutMs;
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await convertOnce(conversion, { program, attempt, deadline, ...(stableMs !== undefined && { stableMs }) });
    } catch (error) {
      const isOver = attempt === ATTEMPTS || Date.now() >= deadline;
      if (isOver || !RETRYABLE.includes(codeOf(error))) throw error;
      await wait(Math.min(RETRY_DELAY_MS, deadline - Date.now()));
    }
  }
}

export function libreOfficeCandidates(platform: NodeJS.Platform): readonly string[] {
  if (platform !== 'win32') {
    return ['/usr/bin/libreoffice', '/usr/bin/soffice', '/Applications/LibreOffice.app/Contents/MacOS/soffice'];
  }
  return WINDOWS_FOLDERS.flatMap((folder) => [`${folder}soffice.com`, `${folder}soffice.exe`]);
}

async function findLibreOffice(): Promise<string | null> {
  for (const candidate of libreOfficeCandidates(process.platform)) if (await files.exists(candidate)) return candidate;
  return null;
}

interface Attempt {
  program: string;
  attempt: number;
  deadline: number;
  stableMs?: number;
}

async function convertOnce(
  { jobFolder, filePath }: PresentationConversion,
  { program, attempt, deadline, stableMs }: Attempt,
): Promise<PresentationPdf> {
  const profile = files.join(jobFolder, `libreoffice-profile-${attempt}`);
  const output = await files.ensureDir(files.join(jobFolder, `libreoffice-output-${attempt}`));
  const name = `${files.basename(filePath, files.extname(filePath))}.pdf`;
  const pdf = files.join(output, name);
  await files.writeFile(files.join(profile, 'user', 'registrymodifications.xcu'), NO_MACROS);
  const quietly = ['--headless', '--nologo', '--nodefault', '--nolockcheck', '--nofirststartwizard'];
  const work = ['--convert-to', 'pdf:impress_pdf_Export', '--outdir', output, filePath];
  const office = startProcessGroup(program, [`-env:UserInstallation=${files.toFileUrl(profile)}`, ...quietly, ...work]);
  const timeout = setTimeout(office.kill, Math.max(1, deadline - Date.now()));
  try {
    await office.exited.catch(async (cause: unknown) => {
      // Some releases end with an error after a sound export.
      if (!(await files.exists(pdf))) throw codedError(PROCESS_FAILED, { cause });
    });
    await waitForConvertedPdf(pdf, { deadline, ...(stableMs !== undefined && { stableMs }) });
    const buffer = await files.readFile(pdf);
    assertConvertedPdfBuffer(buffer);
    return { buffer, name, converter: 'libreoffice', fallbackReason: null };
  } finally {
    clearTimeout(timeout);
    office.kill();
    await files.removeDir(output).catch(() => {}); // The whole job folder goes soon.
  }
}

/** The program may hand its work to another process and end: the file is whole once it no longer grows. */
export async function waitForConvertedPdf(
  pdf: string,
  { deadline, stableMs = OUTPUT_STABLE_MS }: { deadline: number; stableMs?: number },
): Promise<void> {
  const startedAt = Date.now();
  let seen = { size: 0, since: 0 };
  while (Date.now() <= deadline && (seen.size > 0 || Date.now() - startedAt <= MISSING_WAIT_MS)) {
    const status = (await files.exists(pdf)) ? await files.stat(pdf) : null;
    if (status && (!status.isFile() || status.size > PPT_CONVERTED_PDF_MAX_BYTES)) {
      throw codedError('drawing_ppt_converted_pdf_safety_limit_exceeded');
    }
    const size = status?.size ?? 0;
    if (size > 0 && size === seen.size && Date.now() - seen.since >= stableMs) return;
    if (size !== seen.size) seen = { size, since: Date.now() };
    await wait(OUTPUT_POLL_MS);
  }
  throw codedError(OUTPUT_MISSING);
}

function assertConvertedPdfBuffer(bytes: Buffer): void {
  const isWhole = bytes.toString('latin1', 0, 5) === '%PDF-' && bytes.subarray(-PDF_END_BYTES).includes('%%EOF');
  if (!isWhole) throw codedError(OUTPUT_INVALID);
}
