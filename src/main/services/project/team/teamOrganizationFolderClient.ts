/** Folders and board rows of a team, and copies within it. The server validates every field and does all the work. */
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { createTeamRequests, type TeamRequestOptions } from './teamRequests.ts';

export const ROUTE = '/api/team/organizations/folders';

/** The server takes up to a minute for a project with many boards. */
const COPY_TIMEOUT_MS = 90_000;

export function createTeamOrganizationFolderClient(options: TeamRequestOptions = {}) {
  const requests = createTeamRequests('team_organization_folder', options);

  /** Fields that are undefined in the input are missing in the JSON body. */
  function command(method: string, fields: readonly string[], fixed: LooseRecord = {}, timeoutMs?: number) {
    return (input: LooseRecord): Promise<unknown> => {
      const body = { ...fixed, ...Object.fromEntries(fields.map((field) => [field, input[field]])) };
      return requests.send(input, ROUTE, { method, body, ...(timeoutMs && { timeoutMs }) });
    };
  }

  const inProject = ['requestId', 'organizationId', 'projectId'];
  const ofBoard = [...inProject, 'boardId'];
  const copyBoard = command(
    'POST',
    ['sourceBoardId', 'canvasId', 'targetBoardId', 'newCanvasId', 'name', 'copySuffix'],
    { action: 'copy-board' },
    COPY_TIMEOUT_MS,
  );
  return Object.freeze({
    create: command('POST', [...inProject, 'name']),
    createBoard: command('POST', [...inProject, 'folderId', 'name'], { action: 'create-board' }),
    copyProject: command('POST', ['requestId', 'sourceBoardId', 'name'], { action: 'copy-project' }, COPY_TIMEOUT_MS),
    copyBoard: (input: LooseRecord) => copyBoard({ ...input, copySuffix: input.copySuffix || undefined }),
    rename: command('PATCH', [...inProject, 'folderId', 'name'], { action: 'rename' }),
    renameBoard: command('PATCH', [...ofBoard, 'folderId', 'expectedRevision', 'name'], { action: 'rename-board' }),
    moveBoard: command('PATCH', [...ofBoard, 'sourceFolderId', 'targetFolderId', 'expectedRevision'], {
      action: 'move-board',
    }),
    deleteFolder: command('DELETE', [...inProject, 'folderId']),
  });
}

export const teamOrganizationFolderClient = createTeamOrganizationFolderClient();
