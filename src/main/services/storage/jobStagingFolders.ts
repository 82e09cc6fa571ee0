/** Each AI job stores its temporary files in a separate folder, which is named by the job's id. */
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import { PATHS } from '../../utils/appPaths.ts';
import { durableFiles } from '../../utils/durableFiles.ts';
import { localFileStorageService as files } from './localFileStorageService.ts';

/** The id comes from a server. Throws if it is not a plain name, because it could lead to other folders. */
export function jobStagingFolder(jobId: string): string {
  const folder = durableFiles.childPath(PATHS.TEMP_DIR(), jobId, 'job_id_invalid');
  if (files.basename(folder) !== jobId) throw codedError('job_id_invalid');
  return folder;
}

/** Never throws: a later start deletes what remains. */
export async function deleteTemp(jobId: string): Promise<void> {
  try {
    await files.removeDir(jobStagingFolder(jobId));
  } catch (error) {
    console.warn(`[deleteTemp] jobId=${jobId} 정리 실패 (무시):`, messageOf(error));
  }
}
