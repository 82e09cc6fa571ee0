/** Reads Word and Hangul files in a worker, because large ones would block the window. */
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type { ImportedDocument } from './documentPieces.ts';
import { importDocxToPageBlocks } from './docx/importDocxToPageBlocks.ts';
import { importHwpxToPageBlocks } from './hwpx/importHwpxToPageBlocks.ts';
import { openOfficeArchive } from './officeArchive.ts';

export type ImportWorkerAnswer = { document: ImportedDocument } | { code: string; message: string };

const answer = (message: ImportWorkerAnswer) => self.postMessage(message);

self.onmessage = async ({ data: file }: MessageEvent<File>) => {
  try {
    const archive = openOfficeArchive(new Uint8Array(await file.arrayBuffer()));
    const read = /\.hwpx$/i.test(file.name) ? importHwpxToPageBlocks : importDocxToPageBlocks;
    answer({ document: await read(archive) });
  } catch (error) {
    // Errors without a code come from the XML parser.
    answer({ code: codeOf(error) ?? 'office_file_damaged', message: messageOf(error) });
  }
};
