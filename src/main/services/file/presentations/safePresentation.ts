/** Checks a copy of a presentation before an office program opens it. */
import { codedError } from '../../../../shared/errors/codedError.ts';
import { removeExternalLinks } from '../../office/externalLinks.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';

const COMPOUND_FILE = Buffer.from('d0cf11e0a1b11ae1', 'hex');
const OPEN_DOCUMENT = 'application/vnd.oasis.opendocument.presentation';

/**
 * Removes links to other files. Returns true if images or other content will be missing. The content decides whether the
 * file is a presentation, because office programs open every type of document under any name.
 */
export async function makePresentationSafe(filePath: string): Promise<boolean> {
  try {
    if (!(await isPresentation(filePath))) throw codedError('drawing_ppt_source_read_failed');
    return await removeExternalLinks(filePath);
  } catch (cause) {
    throw codedError('drawing_ppt_source_read_failed', { cause });
  }
}

async function isPresentation(filePath: string): Promise<boolean> {
  const handle = await files.open(filePath, 'r');
  try {
    const { buffer } = await handle.read(Buffer.alloc(COMPOUND_FILE.length), 0, COMPOUND_FILE.length, 0);
    if (buffer.equals(COMPOUND_FILE)) return true;
  } finally {
    await handle.close();
  }
  return files.withZipArchive(filePath, async (archive) => {
    const type = await archive.entry('mimetype')?.start();
    return archive.entry('ppt/presentation.xml') !== null || String(type && Buffer.from(type)) === OPEN_DOCUMENT;
  });
}
