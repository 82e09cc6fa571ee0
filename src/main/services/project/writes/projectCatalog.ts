/** Adds an empty folder to the server's catalog, or the account's default folder. */

import { personalProjectId } from '../../../../shared/board/rows/boardScopeIds.ts';
import type { ProjectCalls, ProjectCatalogReceipt } from '../../../../shared/channels/project.ts';
import type { ProjectWarning } from '../../../../shared/channels/projectAnswers.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type { FolderId } from '../../../../shared/ids.ts';
import { MAX_FOLDER_NAME_LENGTH } from '../../../../shared/limits.ts';
import { isRecord, type LooseRecord, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import type { ProjectUserWriteContext } from '../projectAccount.ts';
import { type ProjectOperationTimer, timeProjectOperation } from '../projectOperationPerf.ts';
import { type ProjectParts, projectParts } from '../projectParts.ts';
import { ACCOUNT_CHANGED, refused } from '../projectRefusals.ts';
import { DEFAULT_PROJECT_NAME } from '../remote/projectRowMappers.ts';
import { remoteFailure } from '../remote/remoteRows.ts';

export type CatalogAnswer = ProjectCalls['project:create-catalog']['answer'];

interface CatalogRequest {
  expectedUserId: string;
  projectId: FolderId;
  name: string;
}

const CONTROL_CHARACTER = /[\u0000-\u001f\u007f]/;
const RECEIPT_FIELDS = [
  'project_id',
  'project_name',
  'is_default',
  'owner_user_id',
  'workspace_id',
  'folder_id',
  'created_at',
  'updated_at',
  'already_existed',
];

export function createProjectCatalogRepository({ account, cache, runRemoteProjectWrite }: ProjectParts = projectParts) {
  async function create(input: unknown, timer: ProjectOperationTimer): Promise<CatalogAnswer> {
    let request: CatalogRequest;
    try {
      request = normalizeCatalogInput(input);
    } catch (error) {
      return refused('validation', messageOf(error));
    }
    const context = await timer.stageAsync('auth-context', async () => account.getUserWriteContext());
    if (!context) return refused('auth-unavailable', 'project_catalog_auth_unavailable');
    if (context.userId !== request.expectedUserId) return ACCOUNT_CHANGED;

    let catalog: ProjectCatalogReceipt;
    try {
      catalog = await runRemoteProjectWrite({
        ...context,
        write: () => timer.stageAsync('remote-rpc', () => enterInCatalog(context, request)),
      });
    } catch (error) {
      if (!account.isContextCurrent(context)) return ACCOUNT_CHANGED;
      const message = messageOf(error) || 'project_catalog_remote_request_failed';
      return { ...refused('supabase-error', message), code: codeOf(error) };
    }
    if (!account.isContextCurrent(context)) return ACCOUNT_CHANGED;

    const warnings: ProjectWarning[] = [];
    try {
      await timer.stageAsync('local-cache', () => cache.cacheProjectCatalogReceiptToSqlite(catalog));
    } catch (error) {
      warnings.push({ code: 'sqlite_catalog_cache_failed', error: messageOf(error) });
    }
    return { success: true, source: 'supabase', durable: true, catalog, warnings };
  }

  return Object.freeze({
    createProjectCatalogEntry: (input: unknown) =>
      timeProjectOperation('project-catalog-create', (timer) => create(input, timer)),
  });
}

export function normalizeCatalogInput(input: unknown): CatalogRequest {
  if (!isRecord(input)) throw codedError('project_catalog_request_invalid');
  const [expectedUserId, projectId, name] = [input.expectedUserId, input.projectId, input.name].map(textOf);
  if (!expectedUserId) throw codedError('project_catalog_expected_user_required');
  if (!projectId || !/^proj_[A-Za-z0-9_-]{1,155}$/.test(projectId)) {
    throw codedError('project_catalog_project_id_invalid');
  }
  if (!name || name.length > MAX_FOLDER_NAME_LENGTH || CONTROL_CHARACTER.test(name)) {
    throw codedError('project_catalog_name_invalid');
  }
  const fields = ['expectedUserId', 'projectId', 'name'];
  if (Object.keys(input).some((key) => !fields.includes(key))) throw codedError('project_catalog_payload_forbidden');
  return { expectedUserId, projectId, name };
}

export function normalizeCatalogReceipt(data: unknown, request: CatalogRequest): ProjectCatalogReceipt {
  const rows: unknown[] = Array.isArray(data) ? data : [data];
  const row = recordOf(rows[0]);
  if (rows.length !== 1 || !Object.keys(row).length) throw codedError('project_catalog_receipt_invalid');
  if (Object.keys(row).some((key) => !RECEIPT_FIELDS.includes(key))) {
    throw codedError('project_catalog_receipt_forbidden');
  }
  if (!isReceiptOf(row, request)) throw codedError('project_catalog_receipt_invalid');
  return {
    projectId: request.projectId,
    name: String(row.project_name),
    isDefault: row.is_default === true,
    ownerUserId: request.expectedUserId,
    workspaceId: String(row.workspace_id),
    folderId: request.projectId,
    createdAt: String(row.created_at),
    updatedAt: String(row.updated_at),
    alreadyExisted: row.already_existed === true,
  };
}

async function enterInCatalog(
  { client, userId }: ProjectUserWriteContext,
  request: CatalogRequest,
): Promise<ProjectCatalogReceipt> {
  const isDefault = request.name === DEFAULT_PROJECT_NAME;
  const { data, error } = await client.rpc(
    isDefault ? 'create_default_project_catalog_entry' : 'create_project_catalog_entry',
    { p_expected_user_id: userId, p_project_id: request.projectId, p_name: request.name },
  );
  if (error) throw remoteFailure(error);
  return normalizeCatalogReceipt(data, request);
}

function isReceiptOf(row: LooseRecord, { expectedUserId, projectId, name }: CatalogRequest): boolean {
  const isDefault = name === DEFAULT_PROJECT_NAME;
  return (
    row.project_id === projectId &&
    row.folder_id === projectId &&
    row.owner_user_id === expectedUserId &&
    row.workspace_id === personalProjectId(expectedUserId) &&
    textOf(row.project_name) !== '' &&
    row.is_default === isDefault &&
    (!isDefault || row.project_name === DEFAULT_PROJECT_NAME) &&
    typeof row.already_existed === 'boolean' &&
    [row.created_at, row.updated_at].every((time) => typeof time === 'string' && !Number.isNaN(Date.parse(time)))
  );
}
