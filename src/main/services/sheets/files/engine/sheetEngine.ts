/**
 * The process that reads and converts spreadsheets, so that an untrusted file can neither block the program nor use up
 * its memory. Requests arrive on standard input. When that is closed, the process exits.
 */
import { randomUUID } from 'node:crypto';
import { readFile, writeFile } from 'node:fs/promises';
import { createInterface } from 'node:readline';
import { writeXlsx } from '../../../../../../server/shared/officeFormats/xlsxWrite.ts';
import { codedError, codeOf } from '../../../../../shared/errors/codedError.ts';
import { MAX_OFFICE_FILE_BYTES } from '../../../../../shared/limits.ts';
import { recordOf } from '../../../../../shared/records/looseValues.ts';
import type { EngineRequest } from '../engineProtocol.ts';
import { csvToWorkbook, sheetName } from './csv.ts';
import { convertOfficeFile } from './libreOffice.ts';
import { xlsmToXlsx } from './macros.ts';
import { dropOdfFormulas } from './odfFormulas.ts';
import { type OpenWorkbook, openWorkbook } from './workbookReader.ts';

/**
 * Answers requests that arrive as one JSON object per line, and writes one JSON line back for each
 * answer. Conversions take a path and a target path, while "open" keeps a workbook in this map
 * under a new session id, which later "read_range" and "close" requests name. A workbook stays in
 * memory until it is closed or the process exits. Requests do not wait for each other, so replies
 * can come in another order and carry the requestId to be matched.
 */
const workbooks = new Map<string, OpenWorkbook>();

async function answer(request: EngineRequest): Promise<unknown> {
  switch (request.command) {
    case 'convert_workbook':
      return convertOfficeFile(request.path, request.targetPath);
    case 'convert_csv':
      return convertFile(request, (bytes) => csvToXlsx(bytes, request.title));
    case 'remove_macros':
      return convertFile(request, xlsmToXlsx);
    case 'drop_odf_formulas':
      return convertFile(request, dropOdfFormulas);
    case 'open': {
      const sessionId = randomUUID();
      const workbook = openWorkbook(await readFile(request.path));
      workbooks.set(sessionId, workbook);
      return { sessionId, ...workbook.opened };
    }
    case 'read_range': {
      const workbook = workbooks.get(request.sessionId);
      // A session id that was closed or never issued fails here instead of giving an empty range.
      if (!workbook) throw codedError('office_sheet_convert_failed');
      return workbook.readRange(request.sheetId, request.range);
    }
    case 'close':
      // The result of delete is discarded, so closing an unknown session succeeds too.
      return void workbooks.delete(request.sessionId);
  }
}

function csvToXlsx(bytes: Uint8Array, title: string): Uint8Array {
  const snapshot = csvToWorkbook(bytes, title);
  try {
    const written = writeXlsx({ title: sheetName(title), snapshot });
    if (written.length > MAX_OFFICE_FILE_BYTES) throw codedError('office_file_too_large');
    return written;
  } catch (error) {
    // Many millions of cells exceed the maximum length of a string.
    throw error instanceof RangeError ? codedError('office_file_too_large', { cause: error }) : error;
  }
}

async function convertFile(
  { path, targetPath }: { path: string; targetPath: string },
  convert: (bytes: Uint8Array) => Uint8Array,
): Promise<void> {
  // The conversion is complete before the target is opened, so a failed one leaves the target as
  // it was.
  await writeFile(targetPath, convert(await readFile(path)));
}

const lines = createInterface({ input: process.stdin });
lines.on('line', async (line) => {
  const { requestId, ...request } = recordOf(JSON.parse(line));
  // Since answer is async, even a synchronous throw in a converter becomes a rejection, and so a
  // reply with ok set to false.
  const reply = await answer(request as unknown as EngineRequest).then(
    (result) => ({ ok: true, result: result ?? null }),
    (error: unknown) => ({ ok: false, error: codeOf(error), reason: recordOf(error).reason }),
  );
  // JSON escapes the line breaks within texts, which keeps each reply on one line.
  process.stdout.write(`${JSON.stringify({ requestId, ...reply })}\n`);
});
lines.on('close', () => process.exit());
