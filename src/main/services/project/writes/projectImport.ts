/** Imports the projects that older versions stored in the page, once. */

import type { ProjectCalls } from '../../../../shared/channels/project.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { isRecord, type LooseRecord } from '../../../../shared/records/looseValues.ts';
import { errorTextForPage } from '../../../bridge/channelFailures.ts';
import { type ProjectParts, projectParts } from '../projectParts.ts';
import { ACCOUNT_CHANGED } from '../projectRefusals.ts';
import { importedBoardsOf, upsertImportedProjectRows } from '../remote/importedProjects.ts';

type ImportAnswer = ProjectCalls['project:migrate-from-localstorage']['answer'];

export function createProjectImport({ account, cache, runRemoteProjectWrite }: ProjectParts = projectParts) {
  return Object.freeze({
    async importProjectsFromLocalStorage(data: LooseRecord): Promise<ImportAnswer> {
      const context = account.getUserWriteContext();
      if (!context || context.userId !== data.expectedUserId) return { ...ACCOUNT_CHANGED, imported: 0 };
      if (cache.countProjects()) return { success: true, skipped: true, imported: 0 };
      const projects = Array.isArray(data.projects)
        ? data.projects.filter((project): project is LooseRecord => isRecord(project) && Boolean(project.id))
        : [];
      if (!projects.length) return { success: true, skipped: false, imported: 0 };

      const now = new Date().toISOString();
      try {
        const write = () => upsertImportedProjectRows(context.client, context.userId, projects, now);
        await runRemoteProjectWrite({ ...context, write });
      } catch (error) {
        console.warn('[project:migrate-from-localstorage] remote write failed:', messageOf(error));
        return {
          success: false,
          source: 'supabase-error',
          error: errorTextForPage(error, 'project_import_failed'),
          imported: 0,
        };
      }
      if (!account.isContextCurrent(context)) return { ...ACCOUNT_CHANGED, imported: 0 };
      try {
        await cache.importProjectsToSqlite(projects, now);
      } catch (error) {
        return { success: false, error: errorTextForPage(error, 'project_import_failed') };
      }
      return {
        success: true,
        source: 'supabase',
        skipped: false,
        imported: projects.length,
        boardsImported: projects.flatMap(importedBoardsOf).length,
        reason: null,
      };
    },
  });
}
