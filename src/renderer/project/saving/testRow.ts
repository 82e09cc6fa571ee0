/** For tests: a board row on a server that can fail, and the local copies of a computer. */
import type { BoardContent } from '../../../shared/board/model.ts';
import { BOARD_ID, board, node } from '../../../shared/board/testBoards.ts';
import { createBoardRows } from './boardRows.ts';
import { fingerprintOf } from './bodyFingerprints.ts';
import type { SaveOutcome } from './bodySave.ts';
import type { LocalBodies, LocalBody } from './localBodies.ts';
import { createPrivateBody, type PrivateBodyOptions, type ServerBody, type ServerRead } from './privateBody.ts';

/** "lost": the server saves, but its response is lost. "late": it saves after the request has timed out. */
export type Line = 'up' | 'down' | 'lost' | 'late';

export const textBoard = (...labels: string[]): BoardContent =>
  board({ nodes: labels.map((label) => node(label, { data: { label } })) });
export const labelsOf = ({ nodes }: BoardContent) => nodes.map(({ data }) => data.label);

export function createTestRow(start: BoardContent = textBoard('start')) {
  const held: ServerBody = { content: start, revision: 1, lifecycleVersion: 0 };
  const row = {
    held,
    line: 'up' as Line,
    saves: 0,
    /** Another computer writes the row: its body, or only its name. */
    writeElsewhere(content: BoardContent = held.content) {
      Object.assign(held, { content, revision: held.revision + 1 });
    },
    async save({ content, revision }: ServerBody): Promise<SaveOutcome> {
      row.saves += 1;
      if (row.line === 'down') return { kind: 'unreachable' };
      if (row.line === 'late') {
        setTimeout(() => revision === held.revision && row.writeElsewhere(content), 2_500);
        return { kind: 'unreachable' };
      }
      if (revision !== held.revision) return { kind: 'stale', serverRevision: held.revision };
      row.writeElsewhere(content);
      if (row.line === 'lost') return { kind: 'unreachable' };
      return { kind: 'saved', revision: held.revision, updatedAt: '2026-12-26T00:00:00.000Z' };
    },
    async read(): Promise<ServerRead> {
      return row.line === 'up' || row.line === 'late' ? { kind: 'body', body: { ...held } } : { kind: 'unreachable' };
    },
  };
  return row;
}

export type TestRow = ReturnType<typeof createTestRow>;

export function createTestLocalBodies(): LocalBodies & { held: Map<string, LocalBody> } {
  const held = new Map<string, LocalBody>();
  return {
    held,
    async save(copy, content, base) {
      const known = copy.unsaved ? held.get(copy.canvasId)?.base : null;
      held.set(copy.canvasId, { copy, content, base: base ?? known ?? null });
    },
    async update(copy) {
      const known = held.get(copy.canvasId);
      if (known) held.set(copy.canvasId, { ...known, copy });
    },
    read: async ({ canvasId }) => held.get(canvasId) ?? null,
    list: async () => [...held.values()].map(({ copy }) => copy),
    remove: async ({ canvasId }) => void held.delete(canvasId),
    async removeSynced(isMeant = () => true) {
      for (const [key, { copy }] of held) if (!copy.unsaved && isMeant(copy)) held.delete(key);
    },
  };
}

const PLACE = { userId: 'user_1', boardId: BOARD_ID, canvasId: `cv1_${BOARD_ID}` };

/** Opens the row as a window does: the local copy if it has unsynced edits, otherwise the server's content. */
export async function openTestBody(row: TestRow, localBodies: LocalBodies, options: Partial<PrivateBodyOptions> = {}) {
  const unsynced = await localBodies.read(PLACE);
  const opened = unsynced?.copy.unsaved
    ? { ...unsynced.copy, content: unsynced.content, base: unsynced.base }
    : { ...row.held, ancestors: [fingerprintOf(BOARD_ID, row.held.content)], unsaved: false };
  const shown: BoardContent[] = [];
  const rows = createBoardRows();
  const body = createPrivateBody({
    place: PLACE,
    opened,
    rows,
    localBodies,
    row: () => ({ name: 'Kitchen', projectId: 'proj_1' }),
    isListed: () => true,
    mayWrite: () => true,
    onSharingUnknown: () => {},
    save: row.save,
    read: row.read,
    onMoved: () => {},
    onSaved: () => {},
    onForeignContent: (content) => void shown.push(content),
    ...options,
  });
  return { body, rows, shown };
}
