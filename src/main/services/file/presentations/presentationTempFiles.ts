/**
 * Copies of presentations that windows want to convert. Each copy is in a separate folder, which is deleted with it.
 * Copies of windows that have closed are deleted a day later.
 */
import { randomUUID } from 'node:crypto';
import { makePrivateFolder, privateTempFolder } from '../../../../desktop/application/privateFolder.ts';
import type { PresentationPdf } from '../../../../shared/channels/file.ts';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { bytesOf, decodeBase64 } from '../../../utils/byteSlices.ts';
import { sha256OfFile } from '../../../utils/contentHash.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import { requireReadableFile } from '../localFileAccess.ts';
import type { ConvertedPresentations } from './convertedPresentations.ts';
import { removeLeftovers } from './jobFolders.ts';
import { convertPresentationToPdf, type PresentationConversion } from './presentationPdfConversion.ts';

export interface PresentationTempFilesOptions {
  root?: string;
  maxBytes?: number;
  convert?: (conversion: PresentationConversion) => Promise<PresentationPdf>;
  /** Without this cache, every presentation is converted each time. */
  converted?: ConvertedPresentations;
}

/**
 * State of one copy from its creation until it is closed. The job folder holds the copy and is
 * also where the conversion puts its output.
 */
interface PptTempSession {
  jobFolder: string;
  uploadedBytes: number;
  isClosing: boolean;
  /** Chunks are written in the order in which they arrived. */
  writeQueue: Promise<unknown>;
}

/**
 * Limits one call of append. The other ways to fill a copy are bound only by the total limit.
 */
const PPT_TEMP_CHUNK_MAX_BYTES = 4 * 1024 * 1024;
const PPT_TEMP_UPLOAD_MAX_BYTES = 2 * 1024 ** 3;
/**
 * Accepts ppt, pps, their x and m variants, and odp, in upper or lower case. It checks the name;
 * the content is checked when the conversion starts.
 */
const PRESENTATION_NAME = /\.(pp[ts][xm]?|odp)$/i;

export function createPresentationTempFiles({
  root = privateTempFolder('sorn-ppt'),
  maxBytes = PPT_TEMP_UPLOAD_MAX_BYTES,
  convert = convertPresentationToPdf,
  converted,
}: PresentationTempFilesOptions = {}) {
  // The keys are resolved paths, so different spellings of one path lead to the same session.
  const activeTempFiles = new Map<string, PptTempSession>();
  // Not awaited, so creating the service does not wait for the cleanup.
  void removeLeftovers(root);

  async function create(name: unknown): Promise<string> {
    // Folders in the name are dropped, so the copy stays in its own job folder. A name that is
    // empty or not a string becomes "presentation.pptx".
    const fileName = lastComponentOf(name) || 'presentation.pptx';
    if (!PRESENTATION_NAME.test(fileName)) throw codedError('ppt_temp_file_invalid');
    const jobFolder = files.join(root, randomUUID());
    const filePath = files.resolve(jobFolder, fileName);
    try {
      // The system may have deleted the folder, and another user may have created one with its name.
      if (!makePrivateFolder(root)) throw codedError('ppt_temp_folder_unsafe');
      await files.makeDir(jobFolder, { mode: 0o700 });
      await files.writeFile(filePath, '', { mode: 0o600 });
    } catch (error) {
      await files.removeDir(jobFolder).catch(() => {}); // Throw the first error, not this one.
      throw error;
    }
    // Registered only once the file exists, so a failed creation leaves no session behind.
    activeTempFiles.set(filePath, { jobFolder, uploadedBytes: 0, isClosing: false, writeQueue: Promise.resolve() });
    return filePath;
  }

  /** Creates a file and fills it. If that fails, nothing is left behind. */
  async function createFilled(name: unknown, fill: (filePath: string) => Promise<number>): Promise<string> {
    const filePath = await create(name);
    const session = claim(filePath);
    try {
      // Set only after filling has succeeded, so that later chunks count towards the same total.
      session.uploadedBytes = await fill(filePath);
      return filePath;
    } catch (error) {
      activeTempFiles.delete(filePath);
      await files.removeDir(session.jobFolder).catch(() => {}); // Throw the first error, not this one.
      throw error;
    }
  }

  // Finds the open session of a path, or throws. The path comes from the caller, so its shape is
  // checked before the map is searched.
  function claim(filePath: unknown): PptTempSession {
    const resolved = files.resolve(String(filePath ?? ''));
    // A valid path has exactly two parts below the root, the job folder and the file name. A file
    // next to the root gives "..", "secret.pptx" and is refused.
    const parts = files.relative(files.resolve(root), resolved).split(/[\\/]+/);
    const isInside = parts.length === 2 && parts.every((part) => part !== '' && part !== '..');
    if (!isInside || !PRESENTATION_NAME.test(resolved)) throw codedError('ppt_temp_path_invalid');
    const session = activeTempFiles.get(resolved);
    if (!session) throw codedError('ppt_temp_session_invalid');
    if (session.isClosing) throw codedError('ppt_temp_session_closed');
    return session;
  }

  // Ends a session and hands its folder to the caller, who must delete it.
  async function close(filePath: string): Promise<PptTempSession> {
    const session = claim(filePath);
    // Set before the first await, so a chunk or a second close that arrives during the wait is
    // refused.
    session.isClosing = true;
    // Chunks accepted earlier are still written. This cannot throw, because the queue holds
    // promises whose errors were already caught.
    await session.writeQueue;
    activeTempFiles.delete(files.resolve(filePath));
    return session;
  }

  return {
    create,

    /** Accepts only files that the user has selected or dropped, because a page can name any path. */
    async stageLocalFile(sourcePath: unknown): Promise<string> {
      try {
        const named = typeof sourcePath === 'string' ? sourcePath.trim() : '';
        // A wrong name becomes an empty path, which requirePresentation refuses with the same
        // error as a missing file.
        const source = PRESENTATION_NAME.test(named) ? await requireReadableFile(named) : '';
        const { size } = await requirePresentation(source, maxBytes);
        return await createFilled(files.basename(source), async (copy) => {
          await files.copyFile(source, copy);
          // The user's file may change while it is copied. If the copy has another size than the
          // file had before, it is rejected and deleted.
          const { size: copied } = await requirePresentation(copy, maxBytes);
          if (copied !== size) throw codedError('drawing_ppt_source_read_failed');
          return copied;
        });
      } catch (cause) {
        // Errors that already have a presentation code, such as the one for size, pass unchanged.
        // Others get a common code and keep their cause.
        throw codeOf(cause)?.startsWith('drawing_ppt_')
          ? cause
          : codedError('drawing_ppt_source_read_failed', { cause });
      }
    },

    async append(filePath: string, chunk: unknown): Promise<number> {
      const session = claim(filePath);
      const bytes = bytesOf(chunk);
      if (!bytes?.length || bytes.length > PPT_TEMP_CHUNK_MAX_BYTES) throw codedError('ppt_temp_chunk_invalid');
      // The total is checked when the chunk's turn comes, since earlier chunks have been counted
      // by then. With a limit of 8 bytes, chunks of 3 and 3 are written, and a third of 3 is
      // refused because 6 + 3 = 9.
      const write = session.writeQueue.then(async () => {
        if (session.uploadedBytes + bytes.length > maxBytes) throw tooLarge();
        await files.writeFile(filePath, bytes, { flag: 'a' });
        session.uploadedBytes += bytes.length;
        return bytes.length;
      });
      // Without this catch, one failed chunk would make all later ones fail and would also make
      // close throw.
      session.writeQueue = write.catch(() => {}); // The sender of the chunk receives the error.
      return write;
    },

    // Takes the whole content at once, as base64 text or as bytes. The limit applies to the
    // decoded bytes.
    save: (name: unknown, content: unknown) =>
      createFilled(name, async (filePath) => {
        const bytes = typeof content === 'string' ? await decodeBase64(content) : bytesOf(content);
        if (!bytes?.length) throw codedError('ppt_temp_buffer_invalid');
        if (bytes.length > maxBytes) throw tooLarge();
        await files.writeFile(filePath, bytes);
        return bytes.length;
      }),

    async discard(filePath: string): Promise<void> {
      await files.removeDir((await close(filePath)).jobFolder);
    },

    async convertToPdf(filePath: string): Promise<PresentationPdf> {
      // Closing first means that no chunk can change the file while it is hashed and converted.
      // The session is gone afterwards, even if the conversion fails, so a new attempt needs a new
      // copy.
      const { jobFolder } = await close(filePath);
      const source = files.resolve(filePath);
      const convertSource = () => convert({ jobFolder, filePath: source });
      try {
        if (!converted) return await convertSource();
        const name = `${files.basename(source, files.extname(source))}.pdf`;
        // The key is a hash of the content, so the same presentation under another name has the
        // same key.
        const pdf = await converted.resolve(await sha256OfFile(source), convertSource);
        // The name comes from this copy unless the result brings its own, because the later fields
        // win.
        return { name, fallbackReason: null, ...pdf };
      } finally {
        // A failed cleanup is only logged, so that it neither hides the PDF nor replaces the
        // conversion error.
        await files
          .removeDir(jobFolder)
          .catch((error: Error) => console.warn('[document-import] PPT temp cleanup failed:', error.message));
      }
    },
  };
}

/**
 * Refuses wrong names, folders, empty files and files over the limit. It runs on the source before
 * copying and again on the copy.
 */
async function requirePresentation(file: string, maxBytes: number) {
  const status = PRESENTATION_NAME.test(file) ? await files.stat(file) : null;
  if (!status?.isFile() || status.size < 1) throw codedError('drawing_ppt_source_read_failed');
  if (status.size > maxBytes) throw tooLarge();
  return status;
}

/** Returns the last part of a path, also for paths from other operating systems. */
function lastComponentOf(name: unknown): string {
  return typeof name === 'string' ? (name.split(/[\\/]/).at(-1) ?? '') : '';
}

function tooLarge(): Error {
  return codedError('drawing_ppt_upload_safety_limit_exceeded');
}
