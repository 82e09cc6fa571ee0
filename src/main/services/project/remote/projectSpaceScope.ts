/** Older servers have no workspaces and lack some tables and columns. Their requests are repeated without them. */
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';

const MISSING_CODES = ['42703', '42P01', 'PGRST204'];
const WORKSPACE_NAMES = ['board_folder_id', 'real_project_id', 'projects_v2', 'board_folders'];
const MISSING_TEXTS = ['column', 'table', 'schema cache', 'could not find'];

export function isProjectSpaceSchemaMissingError(error: unknown): boolean {
  if (MISSING_CODES.includes(codeOf(error) ?? '')) return true;
  const text = messageOf(error).toLowerCase();
  return [WORKSPACE_NAMES, MISSING_TEXTS].every((words) => words.some((word) => text.includes(word)));
}

/** Reads with the newer columns, or with the older ones if the server does not have them. */
export async function readWithColumnFallback<Result>(
  [columns, legacyColumns]: readonly [string, string],
  read: (columns: string) => Promise<Result>,
): Promise<Result> {
  try {
    return await read(columns);
  } catch (error) {
    if (!isProjectSpaceSchemaMissingError(error)) throw error;
    return read(legacyColumns);
  }
}

/** Writes to one of the newer tables. Returns false if the server does not have it. */
export async function writeIfSupported(write: () => Promise<void>): Promise<boolean> {
  try {
    await write();
    return true;
  } catch (error) {
    if (!isProjectSpaceSchemaMissingError(error)) throw error;
    return false;
  }
}
