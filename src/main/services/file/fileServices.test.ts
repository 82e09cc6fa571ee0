/*
 * Checks saving, selecting, printing and copying of files by calling the services directly,
 * without channels. Each test works with real files in a temporary folder of its own, whose "data"
 * subfolder serves as the program's data folder. The dialogs are mocks: unless a test says
 * otherwise, the save dialog accepts the proposed name in that folder. Images are made and
 * examined with sharp, downloads come from a server on this computer, and two of the printing
 * tests launch a real browser.
 */
import fs from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import os from 'node:os';
import path from 'node:path';
import sharp from 'sharp';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { withHiddenPage } from '../../../desktop/system/hiddenPage.ts';
import { printToPdf } from '../../../desktop/system/printToPdf.ts';
import { launchTestBrowser } from '../../../desktop/system/testBrowser.ts';
import type { DownloadRequest } from '../../../shared/channels/export.ts';
import { bindAppPaths } from '../../utils/appPaths.ts';
import { writeImageUrlToClipboard } from './clipboardHandlers.ts';
import { prepareImageDownload } from './downloadImageFormat.ts';
import { saveDownloadInteractive } from './downloadSaveService.ts';
import { openFilesDialog } from './fileDialogHandlers.ts';
import { normalizePrintScale, printHtmlToPdf, printHtmlToPrinter } from './htmlToPdfService.ts';
import { readChosenFile, rememberChosenFiles, requireOpenableFile, requireReadableFile } from './localFileAccess.ts';

/**
 * An empty sender is enough, because fromPage of the host below ignores it and returns null.
 */
const EVENT = { sender: {} as never };

let folder: string;
/**
 * Reads the folder on each call, so it gives the current test's path although it is defined before
 * any folder exists.
 */
const at = (...names: string[]) => path.join(folder, ...names);
const save = vi.fn();
const open = vi.fn();
const host = { application: { locale: 'en' }, dialogs: { save, open }, windows: { fromPage: () => null } } as never;

beforeEach(() => {
  // The system's temporary folder may itself be a symbolic link. The tests compare paths exactly,
  // so they start from the real one.
  folder = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'tarvexbrd-file-services-')));
  bindAppPaths({ userDataFolder: at('data'), packaged: false, platform: 'linux' });
  fs.mkdirSync(at('data', 'assets', 'images'), { recursive: true });
  // The mock is shared by all tests. The reset removes the answers that an earlier test has set.
  save.mockReset().mockImplementation(async ({ defaultPath }) => at(defaultPath));
  // Many tests cause failures on purpose, and the services log them as warnings.
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  fs.rmSync(folder, { recursive: true, force: true });
});

/**
 * Makes an 8 by 8 picture in one colour. An alpha of 1 is opaque and 0.5 is see-through, which
 * decides between JPEG and PNG. The red value lets a test make frames that differ.
 */
const webp = (alpha: number, r = 200) =>
  sharp({ create: { width: 8, height: 8, channels: 4, background: { r, g: 100, b: 0, alpha } } })
    .webp({ lossless: true })
    .toBuffer();
const download = (request: DownloadRequest) => saveDownloadInteractive(request, EVENT, host);

describe('saves an image in a format that every program opens:', () => {
  it.each([
    ['an opaque WebP as JPEG', 1, 'jpeg', 'sofa.jpg'],
    ['a see-through WebP as PNG', 0.5, 'png', 'sofa.png'],
  ])('%s', async (_case, alpha, format, name) => {
    // Both cases propose "sofa.png", so the opaque picture must also get another extension, while
    // the see-through one keeps its name.
    expect(await download({ source: { buffer: await webp(alpha) }, defaultName: 'sofa.png' })).toMatchObject({
      success: true,
      fileName: name,
    });
    // Reads the format from the saved bytes, because a correct name alone would not prove a
    // conversion.
    expect((await sharp(at(name)).metadata()).format).toBe(format);
  });

  it('also if the source has no surrounding request object', async () => {
    // Without a "source" key the request itself is taken as the source, and the name is still read
    // from it.
    const bare = { buffer: await webp(1), defaultName: 'chair.png' };
    expect(await saveDownloadInteractive(bare, EVENT, host)).toMatchObject({ success: true, fileName: 'chair.jpg' });
  });

  it('with a shorter name if disks would refuse it', async () => {
    // Each repetition has 5 Korean letters of 3 bytes and 2 spaces, so 17 bytes. Twenty of them
    // and ".pdf" make 344 bytes, while many file systems allow 255. The beginning and the
    // extension must survive the shortening.
    const defaultName = `${'한남동 주택 '.repeat(20)}.pdf`;
    const saved = await download({ source: { buffer: Buffer.from('%PDF') }, defaultName });
    expect(saved).toMatchObject({ success: true, fileName: expect.stringMatching(/^(한남동 주택 )+한.*\.pdf$/) });
  });

  it('an animated WebP as GIF', async () => {
    // The frames differ in red, 200 and 0, because an encoder may merge a frame that repeats the
    // one before it.
    const frames = await Promise.all([200, 0].map((red) => webp(1, red)));
    const animation = await sharp(frames, { join: { animated: true } })
      .webp({ delay: [100, 100] })
      .toBuffer();
    const prepared = await prepareImageDownload({ buffer: animation }, 'turn.webp');
    expect(prepared).toMatchObject({ defaultName: 'turn.gif', converted: true });
    expect((await sharp(prepared.resolved.buffer, { animated: true }).metadata()).pages).toBe(2);
  });

  it('a damaged one unchanged, with the correct extension', async () => {
    // 20 bytes are enough for the 12-byte signature but not for the picture. So it is recognised
    // as WebP, the conversion fails, and only the name changes.
    const broken = (await webp(1)).subarray(0, 20);
    expect(await prepareImageDownload({ buffer: broken }, 'x.png')).toMatchObject({ defaultName: 'x.webp' });
    const png = await sharp(await webp(1))
      .png()
      .toBuffer();
    // The opposite case: the bytes are already PNG, so nothing is converted and only the wrong
    // extension is replaced.
    expect(await prepareImageDownload({ buffer: png }, 'x.webp')).toMatchObject({ defaultName: 'x.png' });
  });
});

describe('saving a file', () => {
  it('opens the dialog first, and reads a large file only afterwards', async () => {
    save.mockResolvedValue(null);
    // The file doesn't exist, so reading it too early would give an error instead of the canceled
    // answer. The video type keeps it from being treated as an image.
    const request = { source: { localPath: '/missing.mp4' }, defaultName: 'film.mp4', mimeType: 'video/mp4' };
    expect(await download(request)).toEqual({ success: false, canceled: true });
    save.mockResolvedValue(at('film.mp4'));
    // Once a location is selected, the source is checked, and now the missing file is reported.
    expect(await download(request)).toEqual({ success: false, error: 'local_file_access_denied' });
  });

  it.skipIf(process.platform === 'win32')('gives it to whoever may read the folder', async () => {
    const stored = at('data', 'assets', 'images', 'a.png');
    // Only the owner may read the stored file. The copy must not inherit that, or others with
    // access to the target folder couldn't open it.
    fs.writeFileSync(stored, 'picture', { mode: 0o600 });
    // An ordinary new file shows which mode the current umask gives, so the test needs no fixed
    // number.
    fs.writeFileSync(at('usual'), '');
    expect(await download({ source: { localPath: stored }, defaultName: 'a.png' })).toMatchObject({ size: 7 });
    expect(fs.statSync(at('a.png')).mode).toBe(fs.statSync(at('usual')).mode);
  });

  // A null stands for a refused address. The head may have a type and ";base64" but no other
  // parameter, so "charset" is refused, as are a line break in the content and a text without a
  // comma.
  it.each([
    ['data:,a%20b', 'a b'],
    ['data:text/plain;base64,bmV3', 'new'],
    ['data:text/plain;charset=utf-8,new', null],
    ['data:text/plain,a\nb', null],
    ['new', null],
  ])('decodes %j to %j', async (dataUrl, text) => {
    const { success } = await download({ source: { dataUrl }, defaultName: 'a.txt' });
    // If saving failed, the left side is false and no file is read, which matches the false that
    // replaces null.
    expect(success && fs.readFileSync(at('a.txt'), 'utf8')).toBe(text ?? false);
  });

  it('asks for another place if a temporary PDF can’t be written to the first one', async () => {
    const render = { print: async () => ({ pdf: Buffer.from('%PDF-1.7'), readiness: {} }) } as never;
    const printed = await printHtmlToPdf({ html: '<p>Plan</p>', defaultName: 'plan.pdf', toFile: true }, render);
    const localPath = ('localPath' in printed && printed.localPath) || '';
    // A folder at the selected path makes writing there fail, like a file that another program
    // holds open.
    fs.mkdirSync(at('open elsewhere'));
    // The first answer leads to the failure and the second one is the other place that the user
    // then selects.
    save.mockResolvedValueOnce(at('open elsewhere')).mockResolvedValueOnce(at('plan 2.pdf'));
    const answer = await download({ source: { localPath }, defaultName: 'plan.pdf', mimeType: 'application/pdf' });
    expect(answer).toMatchObject({ success: true, fileName: 'plan 2.pdf' });
    // The temporary PDF has to outlast the first failure, but not the end of the call.
    expect(fs.existsSync(localPath)).toBe(false);
  });

  it('keeps both files if they are saved at the same time under one name', async () => {
    const texts = ['first', 'second'];
    const request = (text: string) => ({ source: { dataUrl: `data:,${text}` }, defaultName: 'film.txt' });
    // Both dialogs answer "film.txt" before either download is complete, so the second one must
    // move to a free name.
    const answers = await Promise.all(texts.map((text) => download(request(text))));
    const names = answers.map((answer) => ('fileName' in answer ? answer.fileName : ''));
    // Either download may reserve the name first, so the names are sorted before they are
    // compared.
    expect(names.toSorted()).toEqual(['film (2).txt', 'film.txt']);
    // The answers keep the order of the requests, so this proves that each reported name holds its
    // own text.
    expect(names.map((name) => fs.readFileSync(at(name), 'utf8'))).toEqual(texts);
    // The user has agreed to replace it.
    expect(await download(request('third'))).toMatchObject({ fileName: 'film.txt' });
    // The earlier reservations are released by now, so the existing file is replaced instead of
    // getting another number.
    expect(fs.readFileSync(at('film.txt'), 'utf8')).toBe('third');
  });

  it('keeps the old file if writing the new one fails', async () => {
    fs.writeFileSync(at('notes.txt'), 'old');
    const source = { dataUrl: 'data:text/plain;charset=utf-8,new' };
    // This source is refused while it is decoded, before anything is written.
    expect(await download({ source, defaultName: 'notes.txt' })).toMatchObject({ error: 'Invalid data URL' });
    // Here the content is valid and the writing itself fails, because a folder has the selected
    // name.
    fs.mkdirSync(at('taken'));
    save.mockResolvedValue(at('taken'));
    expect(await download({ source: { base64: 'bmV3' }, defaultName: 'taken.txt' })).toMatchObject({ success: false });
    // The exact list also proves that no partly written file remains beside the target.
    expect(fs.readdirSync(folder).sort()).toEqual(['data', 'notes.txt', 'taken']);
    expect(fs.readFileSync(at('notes.txt'), 'utf8')).toBe('old');
  });

  describe('from the web', () => {
    let server: Server;
    let address: string;
    beforeEach(async () => {
      server = createServer(({ url }, answer) => {
        // Redirects to a local file, which a download must not follow.
        if (url === '/away') answer.writeHead(302, { location: 'file:///etc/passwd' });
        answer.end('content');
      }).listen(0, '127.0.0.1');
      await new Promise((resolve) => server.once('listening', resolve));
      address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    });
    afterEach(() => {
      server.close();
      // The configured server must not stay permitted in the tests that follow.
      vi.unstubAllEnvs();
    });

    it('downloads from a configured server, but from no other address in this network', async () => {
      const request = { source: { url: `${address}/model.glb` }, defaultName: 'model.glb' };
      expect(await download(request)).toEqual({ success: false, error: 'download_address_blocked' });
      // The same server under a host name must be refused too, not only its numeric address.
      const named = { source: { url: address.replace('127.0.0.1', 'localhost') }, defaultName: 'model.glb' };
      expect(await download(named)).toMatchObject({ success: false });
      // From here on the server counts as configured, so the request that was blocked above
      // succeeds. Its size of 7 is the length of "content".
      vi.stubEnv('PAID_AI_SERVER_BASE_URL', `${address}/`);
      expect(await download(request)).toMatchObject({ success: true, size: 7 });
      const moved = { source: { url: `${address}/away` }, defaultName: 'model.glb' };
      // Even a permitted server can't redirect to any address it likes: the new address is checked
      // as well.
      expect(await download(moved)).toEqual({ success: false, error: 'download_address_invalid' });
      // Downloads are first written to this folder, so it must be empty after the successful one
      // and after the refused ones.
      expect(fs.readdirSync(at('data', 'temp'))).toEqual([]);
    });
  });
});

describe('a path from a window', () => {
  it('is accepted for the program’s own files and for selected ones', async () => {
    const [own, secret, chosen] = [at('data', 'assets', 'images', 'a.png'), at('data', 'session.enc'), at('plan.pdf')];
    for (const file of [own, secret, chosen]) fs.writeFileSync(file, 'x');
    // The link lies in a permitted folder but leads to a refused file, so the place of the link
    // alone must not decide.
    fs.symlinkSync(secret, at('data', 'assets', 'images', 'link.png'));
    expect(await requireReadableFile(own)).toBe(own);
    // The PDF is refused at this point because it has not been remembered yet. Below, the same
    // path is accepted.
    const refused = [secret, chosen, at('data', 'assets', 'images', '..', '..', 'session.enc'), '', null];
    for (const file of [...refused, at('data', 'assets', 'images', 'link.png')]) {
      await expect(requireReadableFile(file)).rejects.toThrow(/^local_file_/);
    }
    // These extensions are unusual but harmless to open, so the check for types must let them
    // through.
    const backups = [at('house.blend1'), at('house.3dm.bak')];
    for (const file of backups) fs.writeFileSync(file, 'x');
    rememberChosenFiles(chosen, ...backups);
    for (const file of [chosen, ...backups]) expect(await requireOpenableFile(file)).toBe(file);
  });

  it('is imported only if the user has selected the file', async () => {
    const [own, chosen] = [at('data', 'assets', 'images', 'a.png'), at('photograph.jpg')];
    for (const file of [own, chosen]) fs.writeFileSync(file, 'bytes');
    // The file must be accepted, but remembering a folder must not make the folder itself
    // importable.
    rememberChosenFiles(chosen, at('data'));
    // The limit is inclusive: "bytes" has 5 bytes and passes with 5, but is refused with 4 below.
    expect(await readChosenFile(chosen, 5)).toEqual(Buffer.from('bytes'));
    // The refused cases are a file of the program that nobody selected, a folder, and a selected
    // file that is one byte too large.
    for (const [file, maxBytes] of [
      [own, 5],
      [at('data'), 5_000],
      [chosen, 4],
    ] as const) {
      await expect(readChosenFile(file, maxBytes)).rejects.toThrow(/^local_file_/);
    }
  });

  it.each(['a.EXE', 'a.xll', 'a.application', 'a.iso', 'a'])('is not opened if it can run code: %s', async (name) => {
    // The folder is a permitted one, so only the type can be the reason for the refusal. A name
    // without an extension is refused too.
    const program = at('data', 'assets', 'images', name);
    fs.writeFileSync(program, 'x');
    await expect(requireOpenableFile(program)).rejects.toThrow('local_file_type_refused');
  });
});

it('returns selected images with their bytes, and documents with their path', async () => {
  fs.writeFileSync(at('a.png'), 'picture');
  // "plan.PDF" is never created, so the test would fail if the document were read. Its upper case
  // must not matter either.
  open.mockResolvedValue([at('plan.PDF'), at('a.png')]);
  const [pdf, png] = await openFilesDialog({ imagesOnly: true }, EVENT, host);
  expect(pdf).toMatchObject({ name: 'plan.PDF', ext: 'pdf', sourcePath: at('plan.PDF') });
  // Both entries must carry the same time of selection.
  expect(png).toMatchObject({ ext: 'png', bytes: Buffer.from('picture'), selectionTiming: pdf?.selectionTiming });
  expect(open.mock.calls[0]?.[0].filters).toHaveLength(1);
});

// Positive numbers are limited to the range from 0.1 to 2. Zero, negative numbers, NaN and texts
// give 1, so the text "2" doesn't count as 2.
it.each([
  [5, 2],
  [0.01, 0.1],
  [1.234, 1.234],
  [0, 1],
  [-1, 1],
  ['2', 1],
  [Number.NaN, 1],
])('prints with a scale of %s as %s', (given, expected) => {
  expect(normalizePrintScale(given)).toBe(expected);
});

it('prints nothing for an empty document, and reports errors', async () => {
  const print = vi.fn().mockRejectedValue(new Error('page_pdf_ready_timeout'));
  // Spaces and line breaks alone count as empty, and the renderer is not even started.
  expect(await printHtmlToPdf({ html: ' \n' }, { print })).toEqual({ success: false, error: 'html_required' });
  expect(print).not.toHaveBeenCalled();
  // The renderer rejects here, but the caller gets its message as an answer.
  const failed = await printHtmlToPdf({ html: '<p>x' }, { print });
  expect(failed).toEqual({ success: false, error: 'page_pdf_ready_timeout' });
});

it.each(['saved', 'canceled'])('deletes the temporary file of a PDF that was %s', async (outcome) => {
  const print = vi.fn().mockResolvedValue({ pdf: Buffer.from('%PDF-1.7'), readiness: {} });
  const pdf = await printHtmlToPdf({ html: '<p>x', toFile: true }, { print });
  if (!pdf.success || !pdf.localPath) throw new Error('There is no file');
  expect(fs.readFileSync(pdf.localPath, 'utf8')).toBe('%PDF-1.7');
  // Canceling ends the call early, and the temporary file must be deleted on that path as well.
  if (outcome === 'canceled') save.mockResolvedValue(null);
  const answer = await download({ source: { localPath: pdf.localPath }, defaultName: 'slides.pdf' });
  expect(answer.success).toBe(outcome === 'saved');
  expect(fs.existsSync(at('slides.pdf'))).toBe(outcome === 'saved');
  expect(fs.existsSync(pdf.localPath)).toBe(false);
});

it('removes the metadata of photos from PDF files', async () => {
  // The photo gets a name in its EXIF data that can be searched for in the printed result.
  const photo = sharp({ create: { width: 400, height: 300, channels: 3, background: '#7a8' } });
  const bytes = await photo
    .withExif({ IFD0: { Artist: 'Owner of the camera' } })
    .jpeg()
    .toBuffer();
  const browser = await launchTestBrowser();
  try {
    // Ignores the HTML it is given and puts the photo into a blank page itself, so that the real
    // PDF output of the browser is examined.
    const print = () =>
      withHiddenPage(browser.protocol, async (session) => {
        const image = `<img src="data:image/jpeg;base64,${bytes.toString('base64')}">`;
        // Waiting for the decoding ensures that the photo is painted before the page is printed.
        await session.send('Runtime.evaluate', {
          expression: `document.body.innerHTML = '${image}'; document.images[0].decode()`,
          awaitPromise: true,
        });
        return { pdf: await printToPdf(session), readiness: {} as never };
      });
    const answer = await printHtmlToPdf({ html: '<p>x' }, { print });
    // Latin-1 turns each byte into one character, so the binary PDF can be searched as text.
    const pdf = Buffer.from((answer.success && answer.base64) || '', 'base64').toString('latin1');
    // This is the PDF name for embedded JPEG data. Without this check, a PDF that lacks the photo
    // would pass too.
    expect(pdf).toContain('/DCTDecode');
    expect(pdf).not.toContain('Owner of the camera');
  } finally {
    await browser.close();
  }
  const printOnPaper = vi.fn().mockResolvedValue(true);
  const html = `<img src="data:image/jpeg;base64,${bytes.toString('base64')}"><p>x`;
  await printHtmlToPrinter({ html }, { print: printOnPaper });
  // Takes the image back out of the script that was handed to the page. The quote after it may be
  // escaped, because the HTML is inside a string there.
  const [, printed = ''] = /base64,([^"\\]+)\\?"><p>x/.exec(printOnPaper.mock.calls[0]?.[0]) ?? [];
  const { width, exif } = await sharp(Buffer.from(printed, 'base64')).metadata();
  // The unchanged width shows that the picture itself is still there and only its metadata is
  // gone.
  expect(width).toBe(400);
  // The EXIF data may be missing altogether, which gives undefined here, so the check only
  // excludes true.
  expect(exif?.includes('Owner')).not.toBe(true);
});

it('prints a document on paper without an image that never loads', async () => {
  // Accepts connections but never answers, so the image stays in the loading state.
  const server = createServer(() => {}).listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
  const { port } = server.address() as AddressInfo;
  const browser = await launchTestBrowser();
  try {
    const answer = await withHiddenPage(browser.protocol, async (session) => {
      const print = async (expression = '') => {
        const { exceptionDetails } = await session.send('Runtime.evaluate', { expression, awaitPromise: true });
        // An error inside the page doesn't reject the call but is reported in its result, so it
        // has to be checked here.
        expect(exceptionDetails).toBeUndefined();
        return true;
      };
      return printHtmlToPrinter({ html: `<p>x<img src="http://127.0.0.1:${port}/endless.png">` }, { print }, 500);
    });
    expect(answer).toEqual({ success: true });
  } finally {
    await browser.close();
    // The image request is still open and would keep the server from closing.
    server.closeAllConnections();
    server.close();
  }
});

it('copies an image from the web to the clipboard as PNG, unless it is too large', async () => {
  const writeImage = vi.fn();
  const clipboard = { clipboard: { writeImage }, windows: { fromPage: () => ({}) } } as never;
  const copy = async (width: number, height: number) => {
    const picture = sharp({ create: { width, height, channels: 3, background: 'white' } }).jpeg();
    const buffer = await picture.toBuffer();
    // Replaces the web request, so the empty address is never used and the test controls the size
    // of the image.
    const fetchImage = async () => ({ buffer, mimeType: 'image/jpeg', sizeBytes: buffer.length, finalUrl: '' });
    return writeImageUrlToClipboard({ url: '' }, EVENT, clipboard, { fetchImage });
  };
  // The answer names the type of the source, although the clipboard gets a PNG.
  expect(await copy(10, 10)).toMatchObject({ success: true, mimeType: 'image/jpeg' });
  expect((await sharp(writeImage.mock.calls[0]?.[1]).metadata()).format).toBe('png');
  // 8,000 by 5,001 are 40,008,000 pixels. An image in one colour is a small file even then, so it
  // is the dimensions that count.
  await expect(copy(8_000, 5_001)).rejects.toThrow('clipboard_image_decode_failed');
});
