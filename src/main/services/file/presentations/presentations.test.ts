/*
 * Tests the conversion to PDF and the temporary copies with real files in a new folder for each
 * test. A shell script takes the place of LibreOffice, so process handling, retries and output
 * checks run for real without an office program. The script logs its calls in the same folder,
 * where the tests read them back. The tests of temporary copies do not start it: they pass their
 * own converter or never convert.
 */
import { chmodSync, existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { strToU8, zipSync } from 'fflate';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { rememberChosenFiles } from '../localFileAccess.ts';
import { convertPresentationToPdf } from './presentationPdfConversion.ts';
import { createPresentationTempFiles } from './presentationTempFiles.ts';

/**
 * The smallest file that passes as a presentation: a zip archive with this entry, whose content is
 * not read by that check.
 */
const DECK = zipSync({ 'ppt/presentation.xml': new Uint8Array() });
let folder: string;
const at = (...names: string[]) => join(folder, ...names);
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvexbrd-presentations-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

/** Simulates the office program: it records its arguments and then runs the given commands. */
function officeProgram(work: string): () => Promise<string> {
  const program = at('office');
  // The empty loop leaves the last argument in $last, which the commands use to find the job
  // folder. Each start appends one line to the calls file, so its lines count the attempts.
  writeFileSync(program, `#!/bin/sh\necho "$@" >> "${at('calls')}"\nfor last; do :; done\n${work}\n`);
  chmodSync(program, 0o755);
  return async () => program;
}
/**
 * Each test replaces $N with the number of the attempt whose folder should receive the PDF. printf
 * turns each doubled percent sign into one, so the file starts with "%PDF-" and ends with "%%EOF".
 */
const WRITE_PDF = 'printf "%%PDF-1.7 slides %%%%EOF" > "$(dirname "$last")/libreoffice-output-$N/Deck.pdf"';
const calls = () => readFileSync(at('calls'), 'utf8').trim().split('\n');

function convert(work: string) {
  writeFileSync(at('Deck.pptx'), DECK);
  const conversion = { jobFolder: folder, filePath: at('Deck.pptx') };
  // PowerPoint is not replaced, because its search finds nothing outside Windows. The short stable
  // time saves the usual wait of a second.
  return convertPresentationToPdf(conversion, { findLibreOffice: officeProgram(work), stableMs: 10 });
}

it('creates one PDF with a profile that runs no macros, and gives the office program no secrets', async () => {
  vi.stubEnv('SUPABASE_ANON_KEY', 'secret');
  // The script writes its own environment to a file, which shows what the program really received.
  const { buffer, ...facts } = await convert(`env > "${at('environment')}"\n${WRITE_PDF.replace('$N', '1')}`);
  vi.unstubAllEnvs();
  expect(readFileSync(at('environment'), 'utf8')).not.toContain('SUPABASE');
  expect(Buffer.from(buffer as Uint8Array).toString()).toBe('%PDF-1.7 slides %%EOF');
  expect(facts).toEqual({
    name: 'Deck.pdf',
    converter: 'libreoffice',
    fallbackReason: null,
    hasMissingLinks: false,
  });
  // A single line also proves that a successful export is not repeated.
  expect(calls()).toEqual([expect.stringContaining('--headless')]);
  const settings = readFileSync(at('libreoffice-profile-1', 'user', 'registrymodifications.xcu'), 'utf8');
  expect(settings).toContain('DisableMacrosExecution');
});

it('tries again once after a crash, and reports a missing program', async () => {
  // The folder of the second attempt does not exist during the first, so the script fails once and
  // then succeeds.
  const second = `[ -d "${at('libreoffice-output-2')}" ] || exit 1\n${WRITE_PDF.replace('$N', '2')}`;
  expect(await convert(second)).toMatchObject({ name: 'Deck.pdf' });
  expect(calls()).toHaveLength(2);
  // Here both attempts fail, and the error of the last one reaches the caller.
  await expect(convert('exit 1')).rejects.toMatchObject({ code: 'drawing_ppt_conversion_process_failed' });
  const conversion = { jobFolder: folder, filePath: at('Deck.pptx') };
  const nowhere = convertPresentationToPdf(conversion, { findLibreOffice: async () => null });
  await expect(nowhere).rejects.toMatchObject({ code: 'drawing_ppt_converter_unavailable' });
});

it('converts OpenDocument presentations, but no other documents with their name', async () => {
  const convertAs = (kind: string) => {
    // The two files differ only in this type, so the different results cannot come from the name
    // or the other entry.
    const mimetype = strToU8(`application/vnd.oasis.opendocument.${kind}`);
    writeFileSync(at('Deck.odp'), zipSync({ mimetype: [mimetype, { level: 0 }], 'content.xml': strToU8('<a/>') }));
    const conversion = { jobFolder: folder, filePath: at('Deck.odp') };
    return convertPresentationToPdf(conversion, {
      findLibreOffice: officeProgram(WRITE_PDF.replace('$N', '1')),
      stableMs: 10,
    });
  };
  expect(await convertAs('presentation')).toMatchObject({ name: 'Deck.pdf' });
  await expect(convertAs('text')).rejects.toMatchObject({ code: 'drawing_ppt_source_read_failed' });
});

it('ends all processes of the office program after a timeout', async () => {
  // The script starts a child and waits for it. Ending just the shell would leave the child
  // running for ten minutes.
  const work = `sleep 600 &\necho $! > "${at('child')}"\nwait`;
  writeFileSync(at('Deck.pptx'), DECK);
  const conversion = { jobFolder: folder, filePath: at('Deck.pptx') };
  // Date must be simulated too, because the deadline is calculated from it. Otherwise the timer
  // would fire while the deadline still seemed far away.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  onTestFinished(() => void vi.useRealTimers());
  // The expectation is attached before time advances, so the rejection already has a handler when
  // it occurs.
  const converting = expect(
    convertPresentationToPdf(conversion, { findLibreOffice: officeProgram(work), timeoutMs: 60_000 }),
  ).rejects.toMatchObject({ code: expect.stringContaining('drawing_ppt_conversion_') });
  // The file may exist before the number is written. Empty text becomes 0, so the wait goes on
  // until there is a real process number.
  const child = await vi.waitUntil(() => existsSync(at('child')) && Number(readFileSync(at('child'), 'utf8')));
  vi.advanceTimersByTime(60_000);
  await converting;
  // Signal 0 only asks whether the process exists, and ESRCH means that it does not. The check
  // repeats because the process may take a moment to disappear.
  await vi.waitFor(() => expect(() => process.kill(child, 0)).toThrow('ESRCH'));
});

it('accepts a presentation in chunks in the right order, and leaves no files behind', async () => {
  const converted: string[] = [];
  const files = createPresentationTempFiles({
    root: at('root'),
    maxBytes: 8,
    async convert({ filePath }) {
      converted.push(readFileSync(filePath, 'utf8'));
      const pdf = { buffer: new Uint8Array(1), name: 'a.pdf', converter: 'libreoffice' as const };
      return { ...pdf, fallbackReason: null, hasMissingLinks: false };
    },
  });
  const copy = await files.create('C:\\slides\\Deck.PPTX');
  expect(copy.endsWith('/Deck.PPTX')).toBe(true);
  // The chunks are sent without waiting for each other, so their order depends on the queue. The
  // third would bring the total to 9 bytes, above the limit of 8.
  const pieces = ['abc', 'def', 'ghi'].map((piece) => files.append(copy, Buffer.from(piece)));
  expect((await Promise.allSettled(pieces)).map(({ status }) => status)).toEqual([
    'fulfilled',
    'fulfilled',
    'rejected',
  ]);
  // Not awaited, so the next chunk arrives while the session is closing. After the conversion the
  // session is gone, which gives a different error.
  const running = files.convertToPdf(copy);
  await expect(files.append(copy, Buffer.from('x'))).rejects.toThrow('ppt_temp_session_closed');
  await running;
  expect(converted).toEqual(['abcdef']);
  await expect(files.discard(copy)).rejects.toThrow('ppt_temp_session_invalid');
  expect(readdirSync(at('root'))).toEqual([]);
});

it('accepts only presentations, and changes only its own copies', async () => {
  const files = createPresentationTempFiles({ root: at('root') });
  writeFileSync(at('secret.pptx'), 'mine');
  await expect(files.create('plan.pdf')).rejects.toThrow('ppt_temp_file_invalid');
  await expect(files.discard(at('secret.pptx'))).rejects.toThrow('ppt_temp_path_invalid');
  await expect(files.stageLocalFile(at('missing.pptx'))).rejects.toThrow('drawing_ppt_source_read_failed');
  // The file exists, but the user has not chosen it. The same call works once it is remembered as
  // chosen, even with spaces around the path.
  await expect(files.stageLocalFile(at('secret.pptx'))).rejects.toThrow('drawing_ppt_source_read_failed');
  rememberChosenFiles(at('secret.pptx'));
  const copy = await files.stageLocalFile(` ${at('secret.pptx')} `);
  await files.discard(copy);
  // Discarding deletes the copy and leaves the user's file in place.
  expect([existsSync(copy), existsSync(at('secret.pptx'))]).toEqual([false, true]);
});
