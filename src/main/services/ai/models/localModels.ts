/** Stores copies of generated models on this computer, named by the task that made them. */

import { randomUUID } from 'node:crypto';
import { tmpdir } from 'node:os';
import type { ModelFormat, SavedModel } from '../../../../shared/channels/threed.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { errorTextForPage } from '../../../bridge/channelFailures.ts';
import { PATHS } from '../../../utils/appPaths.ts';
import { downloadToFile } from '../../file/webDownload.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';

/**
 * Downloads generated models and finds or removes them by task id. save and saveTemporarily take
 * the extension from formatOf and download through fetchTo. Ids pass requirePlain before they
 * become part of a path. save turns failures into an answer, while the other methods reject.
 */
export interface LocalModelsOptions {
  folder?: () => string;
  temporaryFolder?: () => string;
  /**
   * Must reject if the file is incomplete, because fetchTo moves it into place as soon as this
   * resolves.
   */
  download?: (url: string, file: string) => Promise<void>;
}

const FORMATS: readonly ModelFormat[] = ['glb', 'fbx', 'obj'];
/**
 * 1024 ** 3 is 1,073,741,824 bytes, or 1 GiB, the limit for one download.
 */
const MOST_BYTES = 1024 ** 3;
/** Task ids come from windows and become file names, so only safe characters are allowed. */
const PLAIN_NAME = /^[\w-][\w.-]{0,199}$/;

export function createLocalModels({
  folder = PATHS.MODEL_DIR,
  temporaryFolder = tmpdir,
  download = (url, file) => downloadToFile(url, file, { maxBytes: MOST_BYTES }),
}: LocalModelsOptions = {}) {
  // The flat name is used by addressOf and remove; save and findConverted use a folder for each
  // task.
  const flatFile = (taskId: string) => files.join(folder(), `${requirePlain(taskId)}.glb`);
  const fileOf = (taskId: string, format: ModelFormat) => files.join(folder(), requirePlain(taskId), `model.${format}`);

  /** Downloads to a temporary file first, so that an interrupted download is never taken for the model. */
  async function fetchTo(url: string, file: string): Promise<void> {
    // Lies in the target's folder, so the rename stays on one file system. The random name keeps
    // two downloads of the same model from writing to one file.
    const staging = files.join(files.dirname(file), `.${randomUUID()}.tmp`);
    await files.ensureDir(files.dirname(file));
    try {
      await download(url, staging);
      await files.rename(staging, file);
    } catch (error) {
      await files.removeFile(staging);
      throw error;
    }
  }

  return {
    async save({ url, taskId }: { url: string; taskId: string }): Promise<SavedModel> {
      try {
        const ext = formatOf(url);
        const localPath = fileOf(taskId, ext);
        // An existing file is returned without a download, even if the address has changed.
        // Another format of the same task gets its own file beside it.
        if (!(await files.exists(localPath))) await fetchTo(url, localPath);
        return { success: true, localPath, ext };
      } catch (error) {
        return { success: false, error: errorTextForPage(error, 'model_save_failed') };
      }
    },

    async saveTemporarily(url: string): Promise<string> {
      const file = files.join(temporaryFolder(), `tarvexboard_${Date.now()}.${formatOf(url)}`);
      await fetchTo(url, file);
      return file;
    },

    async findConverted({ taskId, format }: { taskId: string; format: string }): Promise<string | null> {
      const wanted = FORMATS.find((each) => each === format.toLowerCase());
      if (!wanted) return null;
      // Removes the prefix 3d_ once: the task 3d_abc with the format FBX is looked up as
      // abc/model.fbx. An unknown format gives null, but an unusable task id throws.
      const file = fileOf(taskId.replace(/^3d_/, ''), wanted);
      return (await files.exists(file)) ? file : null;
    },

    async addressOf(taskId: string): Promise<string | null> {
      const file = flatFile(taskId);
      return (await files.exists(file)) ? files.toFileUrl(file) : null;
    },

    async remove(taskId: string): Promise<true> {
      await files.removeFile(flatFile(taskId));
      return true;
    },
  };
}

/** Returns the format from the file name, or else from the query. */
function formatOf(url: string): ModelFormat {
  const address = URL.parse(url);
  if (!address) throw codedError('download_address_invalid');
  const [path, query] = [address.pathname.toLowerCase(), address.search.toLowerCase()];
  const named = FORMATS.find((format) => path.endsWith(`.${format}`));
  return named ?? FORMATS.find((format) => query.includes(`.${format}`)) ?? 'glb';
}

/**
 * The first character can't be a dot and slashes aren't allowed, so an id can't lead out of the
 * folder. The length is 1 to 200 characters. The type is checked at run time because windows send
 * the value.
 */
function requirePlain(taskId: unknown): string {
  if (typeof taskId !== 'string' || !PLAIN_NAME.test(taskId)) throw codedError('threed_task_id_invalid');
  return taskId;
}
