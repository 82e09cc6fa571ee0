/*
 * Tests the tab session store with a real database file in a temporary folder. Both tests share
 * one connection and one repository, but use different user ids, so their rows stay apart.
 * Sessions are checked in the answer to a write, through a repository that connects again, and
 * after a stored row has been damaged with SQL.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterAll, expect, it } from 'vitest';
import { connect } from '../../../db/localDatabase.ts';
import { createProjectTabSessions } from './projectTabSessionRepository.ts';

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tabs-'));
const db = connect(path.join(folder, 'tarvex.db'));
db.init();
afterAll(async () => {
  await db.save(); // A write that is still running would create the folder again.
  fs.rmSync(folder, { recursive: true });
});
const tabs = createProjectTabSessions(() => db);

it('stores the tabs of every user separately, and keeps the newest write whatever its sequence number', async () => {
  const openTabs = [{ boardId: 'b1', projId: 'p1', title: 'x' }, { boardId: 'b2' }, { boardId: 'b3', projId: 'p3' }];
  // The spaces around the id are trimmed, so this write and the next one use the same row, and
  // sequence 9 is then replaced by 0.
  tabs.writeLocalTabSession({ openTabs, currentBoardId: 'b3', currentProjectId: 'p1', sequence: 9 }, ' user-1 ');
  // No tab has the board `gone`, so the first tab, b1, becomes active. b2 is dropped because it
  // has no project, and `savedAt: 0` is a valid time, not a missing one.
  expect(tabs.writeLocalTabSession({ openTabs, currentBoardId: 'gone', savedAt: 0, reason: 'x' }, 'user-1')).toEqual({
    success: true,
    source: 'sqlite-local',
    session: {
      currentProjectId: 'p1',
      currentBoardId: 'b1',
      openTabs: [
        { boardId: 'b1', projId: 'p1' },
        { boardId: 'b3', projId: 'p3' },
      ],
      sequence: 0,
      saved_at: '1970-01-01T00:00:00.000Z',
      source: 'renderer',
    },
  });
  // A write only starts saving in the background, so wait before connecting to the file again.
  await db.save();
  const afterRestart = createProjectTabSessions(() => connect(path.join(folder, 'tarvex.db')));
  expect(afterRestart.readLocalTabSession('user-1')).toMatchObject({ session: { currentBoardId: 'b1' } });
  expect(afterRestart.readLocalTabSession('user-2')).toMatchObject({ success: true, session: null });
});

it('stores valid tabs, and refuses them if nobody is signed in', () => {
  const write = (session: object) => tabs.writeLocalTabSession(session, 'user-3');
  expect(write({ sequence: 'many', openTabs: 'none' })).toMatchObject({
    session: { sequence: 0, openTabs: [], currentBoardId: null, saved_at: expect.stringMatching(/^20/) },
  });
  // The time is checked before anything is stored, so the row from the write above remains for the
  // UPDATE below.
  expect(() => write({ savedAt: Number.POSITIVE_INFINITY })).toThrow('tab_session_time_invalid');
  expect(tabs.writeLocalTabSession({}, null)).toMatchObject({ success: false, source: 'account-mismatch' });
  db.run("UPDATE project_tab_sessions SET open_tabs_json = '[broken' WHERE id = 'user:user-3'");
  expect(tabs.readLocalTabSession('user-3')).toMatchObject({ session: { openTabs: [], currentBoardId: null } });
});
