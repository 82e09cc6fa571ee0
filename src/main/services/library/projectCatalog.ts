/** Passes the main window's list of projects to the library window, which does not load its own. */
import type { AppWindow, Page } from '../../../desktop/contract.ts';
import type { LibraryCalls, LibraryProjectKind, ProjectCatalogRow } from '../../../shared/channels/library.ts';
import { isRecord, listOf } from '../../../shared/records/looseValues.ts';
import { sendEvent } from '../../bridge/channels.ts';

type Answer = LibraryCalls['library:project-catalog']['answer'];

interface Read {
  userId: string;
  page: Page;
  answer: (answer: Answer) => void;
}

const PATIENCE_MS = 5_000;
const MOST_ROWS = 1_000;
const LONGEST_TEXT = 200;
const KINDS: readonly unknown[] = ['personal', 'shared', 'team'];

export function createProjectCatalog({
  currentUser,
  patienceMs = PATIENCE_MS,
}: {
  currentUser: () => string | null;
  patienceMs?: number;
}) {
  // An entry leaves this map through its own answer function, whichever outcome comes first, so a
  // late or repeated reply finds nothing and is ignored.
  const reads = new Map<string, Read>();
  let sequence = 0;

  return {
    readProjectCatalog(userId: string, { page }: AppWindow): Promise<Answer> {
      sequence += 1;
      const requestId = `catalog-${Date.now()}-${sequence}`;
      return new Promise((resolve) => {
        // This may name the timer before its declaration because it runs only after the timer has
        // been set.
        const answer = (given: Answer) => {
          clearTimeout(timer);
          reads.delete(requestId);
          resolve(given);
        };
        const timer = setTimeout(() => answer({ success: false, error: 'project_catalog_timeout' }), patienceMs);
        timer.unref();
        // The read is registered before the request goes out, so that a quick reply already finds
        // it.
        reads.set(requestId, { userId, page, answer });
        sendEvent(page, 'library:project-catalog-request', { requestId });
      });
    },

    receiveProjectCatalog(reply: unknown, sender: Page): void {
      const read = isRecord(reply) ? reads.get(String(reply.requestId)) : undefined;
      // A reply from another page is dropped without ending the read, so the page that was asked
      // can still answer until the timeout.
      if (!isRecord(reply) || !read || read.page !== sender) return;
      const { userId } = read;
      // The account can change while the read waits. The rows count only if the reader, the
      // current user and the reply all name the same account.
      if (currentUser() !== userId || reply.userId !== userId) {
        read.answer({ success: false, error: 'project_catalog_account_changed' });
        return;
      }
      // The cut comes before the check, so invalid rows use up places: of 1,200 rows with 3
      // invalid ones among the first 1,000, 997 are returned.
      const rows = listOf(reply.rows).slice(0, MOST_ROWS).flatMap(catalogRowOf);
      read.answer({ success: true, userId, rows });
    },
  };
}

export function projectKindOf(value: unknown): LibraryProjectKind {
  return KINDS.includes(value) ? (value as LibraryProjectKind) : 'personal';
}

/**
 * Returns an empty array for a row without both ids, which flatMap then leaves out. Other unusable
 * fields only fall back to an empty text, 0 or "personal", so the row stays.
 */
function catalogRowOf(row: unknown): ProjectCatalogRow[] {
  if (!isRecord(row)) return [];
  const { id, projectId, editedAt } = row;
  if (typeof id !== 'string' || !id || typeof projectId !== 'string' || !projectId) return [];
  const text = (value: unknown) => (typeof value === 'string' ? value.slice(0, LONGEST_TEXT) : '');
  const roleAmong = <Role extends string>(value: unknown, roles: readonly Role[]) =>
    roles.find((role) => role === value) ?? '';
  return [
    {
      id,
      projectId,
      kind: projectKindOf(row.kind),
      name: text(row.name),
      folderName: text(row.folderName),
      organizationName: text(row.organizationName),
      editedAt: typeof editedAt === 'number' && Number.isFinite(editedAt) ? editedAt : 0,
      shareRole: roleAmong(row.shareRole, ['editor', 'viewer']),
      teamRole: roleAmong(row.teamRole, ['owner', 'admin', 'editor', 'viewer']),
    },
  ];
}
