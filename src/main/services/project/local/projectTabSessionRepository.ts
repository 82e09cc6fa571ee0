/**
 * Stores which boards each user had open as tabs. This information stays on this computer, and is kept after signing
 * out.
 */

import { isoOrFallback } from '../../../../shared/board/rows/serverTime.ts';
import type { OpenTab, ProjectSessionSyncCalls, TabSession } from '../../../../shared/channels/projectSession.ts';
import { codedError, messageOf } from '../../../../shared/errors/codedError.ts';
import { isRecord, parsedJson, recordOf } from '../../../../shared/records/looseValues.ts';
import { getDb, type LocalDatabase } from '../../../db/index.ts';
import { upsertRows } from '../../../db/rows.ts';
import { numberOf } from '../remote/projectRowMappers.ts';

export const TAB_SESSION_ID_PREFIX = 'user:';

const MISSING_USER = 'missing project tab session user id';

type ReadAnswer = ProjectSessionSyncCalls['project-session:get-local-sync']['answer'];
type WriteAnswer = ProjectSessionSyncCalls['project-session:upsert-local-sync']['answer'];

export function createProjectTabSessions(database: () => LocalDatabase = getDb) {
  return Object.freeze({
    readLocalTabSession(userId: string | null): ReadAnswer {
      const id = buildTabSessionId(userId);
      const [row] = id ? database().query('SELECT * FROM project_tab_sessions WHERE id = ?', [id]) : [];
      const session = row
        ? normalizeTabSession({
            currentBoardId: row.current_board_id,
            openTabs: parsedJson(String(row.open_tabs_json)),
            sequence: row.sequence,
            saved_at: row.updated_at,
            source: row.source || 'sqlite',
          })
        : null;
      return { success: true, source: 'sqlite-local', session };
    },

    /** The newest write always replaces the older one, whatever its sequence number. */
    writeLocalTabSession(input: unknown, userId: string | null): WriteAnswer {
      const id = buildTabSessionId(userId);
      if (!id) return { success: false, source: 'account-mismatch', error: MISSING_USER };
      const session = normalizeTabSession(input);
      const row = {
        id,
        current_project_id: session.currentProjectId,
        current_board_id: session.currentBoardId,
        open_tabs_json: JSON.stringify(session.openTabs),
        sequence: session.sequence,
        source: session.source,
        updated_at: session.saved_at,
      };
      upsertRows(database(), 'project_tab_sessions', [row]);
      // The window is blocked until this function returns, so save the file in the background.
      database()
        .save()
        .catch((error) => console.warn('[project:tab-session] save failed:', messageOf(error)));
      return { success: true, source: 'sqlite-local', session };
    },
  });
}

export const projectTabSessionRepository = createProjectTabSessions();

export function buildTabSessionId(userId: unknown): string | null {
  const id = typeof userId === 'string' ? userId.trim() : '';
  return id ? `${TAB_SESSION_ID_PREFIX}${id}` : null;
}

/**
 * The active tab is the given one, or the first if that is missing. The active project is always that of the active
 * tab.
 */
export function normalizeTabSession(input: unknown): TabSession {
  const { currentBoardId, openTabs, sequence, saved_at: savedAt, savedAt: olderName, source } = recordOf(input);
  const tabs = normalizeOpenTabs(openTabs);
  const front = tabs.find(({ boardId }) => boardId === currentBoardId) ?? tabs[0];
  return {
    currentProjectId: front?.projId ?? null,
    currentBoardId: front?.boardId ?? null,
    openTabs: tabs,
    // Any other type would make the row invalid, and the tabs would be lost.
    sequence: numberOf(sequence),
    saved_at: savedTime(savedAt ?? olderName),
    source: typeof source === 'string' && source !== '' ? source : 'renderer',
  };
}

export function normalizeOpenTabs(openTabs: unknown): OpenTab[] {
  if (!Array.isArray(openTabs)) return [];
  return openTabs
    .filter((tab) => isRecord(tab) && tab.boardId && tab.projId)
    .map(({ boardId, projId }) => ({ boardId: String(boardId), projId: String(projId) }));
}

function savedTime(value: unknown): string {
  const time = isoOrFallback(value ?? Date.now(), null);
  if (time === null) throw codedError('tab_session_time_invalid');
  return time;
}
