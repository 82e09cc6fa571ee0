/*
 * Tests the whole path from a convert request to the PDF, with shell scripts in place of
 * PowerPoint, LibreOffice and taskkill. Each test gets a fresh temporary folder that holds the
 * scripts, the private folders and the stored conversions. `convert` builds a new service per
 * call, `windows` builds its pipeline, and the scripts decide how each program behaves. Calls
 * within one test share the folder, so a later call can find the result of an earlier one.
 */
import { createHash } from 'node:crypto';
import { chmodSync, existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { unzipSync, zipSync } from 'fflate';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import { createConvertedPresentations } from '../convertedPresentations.ts';
import { serializePowerPointConversion } from '../powerPointPdfAutomation.ts';
import {
  createBoardDocumentPresentationConvertService,
  type PresentationConvertServiceOptions,
} from './boardDocumentPresentationConvertService.ts';
import {
  createBoardDocumentPowerPointPipelineFactory,
  type PresentationPipelineOptions,
} from './powerPointPipelineFactory.ts';

/**
 * The entries are empty, because the signature check needs only their names and the fake programs
 * don't read the slides.
 */
const DECK = Buffer.from(
  zipSync({ '[Content_Types].xml': new Uint8Array(), 'ppt/presentation.xml': new Uint8Array() }),
);
const sha256 = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');
/**
 * A valid request with the largest page range. Its asset id is the hash of the deck, so by default
 * no proof is requested.
 */
const REQUEST = {
  explicit: true,
  fromPage: 1,
  kind: 'pptx',
  operationKey: 'operation_of_a_deck',
  revision: 0,
  sourceAssetId: sha256(DECK),
  sourceBoardId: 'board',
  sourceFileNodeId: 'node',
  state: 'ready_to_commit',
  toPage: 50,
};

let folder: string;
const at = (...names: string[]) => join(folder, ...names);
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvexbrd-stored-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * The scripts need `/bin/sh` and the executable bit, so the tests depend on a Unix-like system
 * although they simulate Windows.
 */
function program(name: string, work: string): string {
  writeFileSync(at(name), `#!/bin/sh\n${work}\n`);
  chmodSync(at(name), 0o755);
  return at(name);
}
/**
 * In the format of `printf`, `%%` stands for one percent sign, so the file ends with `%%EOF`. The
 * output path comes from the environment, as it does for the real script.
 */
const EXPORT = 'printf "%%PDF-1.7 powerpoint %%%%EOF" > "$SORN_PPT_OUTPUT"';
/**
 * Reports a code in the way of the real script: on standard error, with a failing exit code.
 */
const fail = (code: string) => `echo ${code} >&2; exit 1`;
const OPEN_FAILED = 'drawing_ppt_powerpoint_open_failed';
/** LibreOffice gets its output folder as the second last argument. */
const LIBREOFFICE = 'while [ $# -gt 2 ]; do shift; done; printf "%%PDF-1.7 libreoffice %%%%EOF" > "$1/source.pdf"';

interface Programs {
  powerPoint: string;
  libreOffice?: string;
}

/** Simulates a Windows computer whose programs are shell scripts. */
function windows({ powerPoint, libreOffice }: Programs, more: PresentationPipelineOptions = {}) {
  // The unusual spellings `Path` and `SYSTEMROOT` show that names are matched without regard to
  // case. Values in `more` come last and replace these defaults.
  return createBoardDocumentPowerPointPipelineFactory({
    platform: 'win32',
    baseEnvironment: { Path: process.env.PATH, SYSTEMROOT: folder, SECRET: 'of this program' },
    // The script is written when the pipeline looks for the program, so each call of `convert`
    // replaces the behaviour of the previous one.
    discoverPowerPoint: async () => program('powershell.exe', powerPoint),
    discoverLibreOffice: async () => (libreOffice ? program('soffice.exe', libreOffice) : null),
    taskkillPath: program('taskkill.exe', `echo "$@" >> "${at('killed')}"; kill -9 "$2"`),
    conversionRoot: at('conversion'),
    stagingRoot: at('staging'),
    ...more,
  });
}

function convert(programs: Programs, options: Partial<PresentationConvertServiceOptions> = {}, request: object = {}) {
  // The service is new each time, but the stored conversions stay in the folder of the test. This
  // lets a second call show whether a result was kept.
  const service = createBoardDocumentPresentationConvertService({
    converted: createConvertedPresentations(() => at('converted-presentations-v2')),
    createPipeline: () => windows(programs),
    resolveAsset: async ({ assetId = null }) => ({
      ok: true,
      assetId,
      status: 'local_available',
      repair: null,
      buffer: DECK,
      ext: 'pptx',
    }),
    accountProvider: {
      captureAccountScope: () => ({ userId: 'somebody', generation: 1 }),
      isAccountScopeCurrent: () => true,
    },
    // The server can't be reached unless a test replaces this, so bytes that don't match their id
    // are refused by default.
    requestJson: async () => Promise.reject(new Error('offline')),
    ...options,
  });
  return service({ request: { ...REQUEST, ...request }, sharedBoardId: null });
}
const textOf = ({ buffer }: { buffer: ArrayBuffer }) => Buffer.from(buffer).toString();

it('gives PowerPoint a private copy and no secrets, and leaves no files behind', async () => {
  // The script saves its environment and its source file, because both are out of reach once the
  // conversion has ended.
  const inspect = `env > "${at('environment')}"; cp "$SORN_PPT_SOURCE" "${at('copy')}"; ${EXPORT}`;
  expect(textOf(await convert({ powerPoint: inspect }))).toBe('%PDF-1.7 powerpoint %%EOF');
  // Compares the unpacked entries and not the files, because the copy may be packed differently
  // from the original.
  expect(unzipSync(readFileSync(at('copy')))).toEqual(unzipSync(DECK));
  expect(readFileSync(at('environment'), 'utf8')).toContain(`SystemRoot=${folder}`);
  expect(readFileSync(at('environment'), 'utf8')).not.toContain('SECRET');
  expect([readdirSync(at('staging')), readdirSync(at('conversion'))]).toEqual([[], []]);
});

it('shows a presentation again without converting it', async () => {
  await convert({ powerPoint: EXPORT });
  // The second program would fail if it ran, so getting the PDF proves that the stored result was
  // used.
  expect(textOf(await convert({ powerPoint: fail('drawing_ppt_powerpoint_timeout') }))).toContain('powerpoint');
});

it('tries PowerPoint again after an error, also if that blocks the conversion of local files', async () => {
  // The timeout happens in the queue for local files, outside the service. The stored
  // presentations below must still reach their programs.
  const local = serializePowerPointConversion(() => Promise.reject(codedError('drawing_ppt_powerpoint_timeout')));
  await expect(local).rejects.toThrow('drawing_ppt_powerpoint_timeout');
  const failing = await convert({ powerPoint: fail(OPEN_FAILED), libreOffice: LIBREOFFICE });
  expect(textOf(failing)).toContain('libreoffice');
  // The deck is the same as before, so this also shows that a result from LibreOffice doesn't
  // prevent a new attempt with PowerPoint.
  expect(textOf(await convert({ powerPoint: EXPORT }))).toContain('powerpoint');
});

it('uses LibreOffice only after errors that leave PowerPoint idle', async () => {
  const powerPoint = fail(OPEN_FAILED);
  await expect(convert({ powerPoint })).rejects.toThrow(
    `drawing_ppt_conversion_failed:powerpoint=${OPEN_FAILED};fallback=drawing_ppt_libreoffice_missing`,
  );
  // LibreOffice exits with 0 here but writes nothing, which must count as a failure.
  await expect(convert({ powerPoint, libreOffice: 'exit 0' })).rejects.toThrow(
    `powerpoint=${OPEN_FAILED};fallback=drawing_ppt_conversion_output_missing`,
  );
  // No code is reported, so nothing shows that PowerPoint is idle. LibreOffice is available but
  // must not be used.
  await expect(convert({ powerPoint: 'exit 1', libreOffice: LIBREOFFICE })).rejects.toThrow(
    'board_document_powerpoint_process_failed',
  );
  expect(textOf(await convert({ powerPoint, libreOffice: LIBREOFFICE }))).toContain('libreoffice');
});

// `exec` replaces the shell with `sleep`. The fake taskkill ends only the process with the given
// id, so a separate child would survive it.
it.each([
  ['PowerPoint', { powerPoint: 'exec sleep 60' }],
  ['LibreOffice', { powerPoint: fail(OPEN_FAILED), libreOffice: 'exec sleep 60' }],
])('ends %s after the timeout', async (_name, programs: Programs) => {
  const converting = convert(programs, { createPipeline: () => windows(programs, { timeoutMs: 1_000 }) });
  await expect(converting).rejects.toThrow('board_document_presentation_conversion_timeout');
  // The pattern covers the whole file, so exactly one process was ended. In the second case
  // PowerPoint had already failed by itself, and only LibreOffice was left.
  expect(readFileSync(at('killed'), 'utf8')).toMatch(/^\/PID \d+ \/T \/F\n$/);
  expect(readdirSync(at('conversion'))).toEqual([]);
});

// The last case appends a line to the staged copy after a valid export, so only the comparison of
// the source can refuse it.
it.each([
  ['an incomplete PDF', 'printf "%%PDF-1.7" > "$SORN_PPT_OUTPUT"', 'conversion_output_invalid'],
  ['no PDF', 'exit 0', 'conversion_file_invalid'],
  ['a changed source', `${EXPORT}; echo >> "$SORN_PPT_SOURCE"`, 'conversion_source_changed'],
])('refuses %s', async (_name, powerPoint, code) => {
  await expect(convert({ powerPoint })).rejects.toThrow(`board_document_presentation_${code}`);
  expect([readdirSync(at('staging')), readdirSync(at('conversion'))]).toEqual([[], []]);
});

it('converts bytes that do not match the id only if the server confirms them', async () => {
  // The id has the form of a hash but isn't the hash of the deck, so the server has to be asked.
  const request = { sourceAssetId: 'a'.repeat(64) };
  const requestJson = vi.fn(async () => ({ assetId: request.sourceAssetId, checksumSha256: sha256(DECK) }));
  expect(textOf(await convert({ powerPoint: EXPORT }, { requestJson }, request))).toContain('powerpoint');
  expect(requestJson).toHaveBeenCalledWith(
    '/api/board-file-library/proof',
    expect.objectContaining({ body: { boardId: 'board', assetId: request.sourceAssetId } }),
  );
  const mismatch = 'board_document_presentation_source_mismatch';
  // The first call has already stored a conversion of these bytes, yet the proof is still
  // required, because it is checked before the stored result is looked up.
  await expect(convert({ powerPoint: EXPORT }, {}, request)).rejects.toThrow(mismatch);
  // The id is right and only the checksum differs, so the answer is about the right asset but not
  // about these bytes.
  requestJson.mockResolvedValue({ assetId: request.sourceAssetId, checksumSha256: 'b'.repeat(64) });
  await expect(convert({ powerPoint: EXPORT }, { requestJson }, request)).rejects.toThrow(mismatch);
});

// Pages 1 to 51 are one page too many. The kind `ppt` passes the request check but fails later,
// because the deck is a ZIP file and lacks the signature of the older format.
it.each([
  [{ toPage: 51 }, 'board_document_presentation_request_invalid'],
  [{ kind: 'pdf' }, 'board_document_presentation_request_invalid'],
  [{ kind: 'ppt' }, 'board_document_presentation_staging_signature_invalid'],
])('refuses the request %j', async (request, code) => {
  await expect(convert({ powerPoint: EXPORT }, {}, request)).rejects.toThrow(code);
});

it('is unavailable without Windows PowerShell', async () => {
  const unavailable = 'board_document_powerpoint_pipeline_unavailable';
  // Runs the real search, and expects it to find no PowerPoint on the computer that runs the
  // tests.
  await expect(createBoardDocumentPowerPointPipelineFactory()).rejects.toThrow(unavailable);
  const overlapping = { conversionRoot: at('staging', 'conversion') };
  await expect(windows({ powerPoint: EXPORT }, overlapping)).rejects.toThrow('process_root_invalid');
  // The overlapping folders were refused before anything was created on disk.
  expect(existsSync(at('staging'))).toBe(false);
});
