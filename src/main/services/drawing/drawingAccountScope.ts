/** Determines the account and space to which a request for drawing documents belongs, and their folder. */

import { createHash } from 'node:crypto';
import type { DrawingSpace } from '../../../shared/drawing/drawingDocument.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { isRecord, textOf } from '../../../shared/records/looseValues.ts';
import type { AccountScope } from '../../supabase/auth/authSessionProvider.ts';
import { PATHS } from '../../utils/appPaths.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';

/**
 * Personal documents lie directly in `accounts/user_…`, team documents one level deeper in
 * `team-accounts/user_…/board_…`. With separate trees, a listing of an account's board folders
 * can't pick up its personal documents.
 */
export const DRAWING_ACCOUNTS_DIR = 'accounts';
export const DRAWING_TEAM_ACCOUNTS_DIR = 'team-accounts';
export const DRAWING_PERSONAL_SPACE_KEY = 'personal';

export type DrawingDocumentSpace = { storageKey: string } & (
  | { kind: 'personal'; boardId: null }
  | { kind: 'team'; boardId: ProjectId }
);

export interface DrawingAccountScope {
  userId: string;
  /**
   * Null if the given value is no integer. With a provider, such a scope never counts as current.
   */
  generation: number | null;
  space: DrawingDocumentSpace;
  /** The name of the account's folder. */
  storageKey: string;
  /** Identifies the account's documents in one space. */
  repositoryKey: string;
}

export interface DrawingScopeInput {
  userId: unknown;
  generation?: unknown;
  space: unknown;
}

export interface AccountScopeProvider {
  captureAccountScope(): AccountScope;
  isAccountScopeCurrent(scope: AccountScope): boolean;
}

/** Never falls back to the personal space: documents of a team board would end up in the personal lists. */
export function normalizeDrawingDocumentSpace(space: unknown): DrawingDocumentSpace {
  // A missing space gets its own code. The bare string `'personal'` is no record, so its `kind`
  // stays undefined and it fails as invalid below.
  if (space === undefined || space === null) throw codedError('drawing_document_space_required');
  const { kind, boardId } = isRecord(space) ? (space as Partial<DrawingSpace> & { boardId?: unknown }) : {};
  if (kind === 'personal') return Object.freeze({ kind, boardId: null, storageKey: DRAWING_PERSONAL_SPACE_KEY });
  if (kind !== 'team') throw codedError('drawing_document_space_invalid');
  // `drawingBoardStorageKey` throws for an empty id, so a team space can't be returned without a
  // board.
  return Object.freeze({ kind, boardId: textOf(boardId), storageKey: drawingBoardStorageKey(boardId) });
}

/**
 * Checks the account before the space, so a request that lacks both fails with
 * `drawing_document_account_required`. The `repositoryKey` looks like `user_<hash>:personal` or
 * `user_<hash>:board_<hash>`; the coordinator appends `:` and a document id to it for its queue
 * and its edit claims.
 */
export function normalizeDrawingAccountScope({ userId, generation, space }: DrawingScopeInput): DrawingAccountScope {
  const storageKey = drawingAccountStorageKey(userId);
  const documentSpace = normalizeDrawingDocumentSpace(space);
  return {
    userId: textOf(userId),
    generation: Number.isInteger(generation) ? Number(generation) : null,
    space: documentSpace,
    storageKey,
    repositoryKey: `${storageKey}:${documentSpace.storageKey}`,
  };
}

export function normalizeDrawingAccountUserId(userId: unknown): string | null {
  return textOf(userId) || null;
}

export function drawingAccountStorageKey(userId: unknown): string {
  const id = normalizeDrawingAccountUserId(userId);
  if (!id) throw codedError('drawing_document_account_required');
  // The hash gives a folder name of fixed length and plain characters, whatever the id contains.
  // Another prefix or hash would leave the existing folders unfound.
  return `user_${drawingStorageHash(id)}`;
}

export function drawingBoardStorageKey(boardId: unknown): string {
  const id = textOf(boardId);
  if (!id) throw codedError('drawing_document_space_invalid');
  return `board_${drawingStorageHash(id)}`;
}

export function drawingDocumentRoot(): string {
  return PATHS.DRAWING_DIR();
}

/** The folder that holds the documents of one account in one space. */
export function drawingAccountRoot(scope: DrawingScopeInput, rootDir = drawingDocumentRoot()): string {
  // Normalizes again, so both a raw request and a finished `DrawingAccountScope` are accepted.
  const { storageKey, space } = normalizeDrawingAccountScope(scope);
  return space.kind === 'team'
    ? files.join(rootDir, DRAWING_TEAM_ACCOUNTS_DIR, storageKey, space.storageKey)
    : files.join(rootDir, DRAWING_ACCOUNTS_DIR, storageKey);
}

/** Returns false after a sign-out, a change of account or a new sign-in. */
export function isDrawingAccountScopeCurrent(
  provider: Pick<AccountScopeProvider, 'isAccountScopeCurrent'> | null | undefined,
  { userId, generation }: Pick<DrawingAccountScope, 'userId' | 'generation'>,
): boolean {
  // Without a provider there is no session to compare with, so even a scope without a generation
  // counts as current.
  if (!provider) return true;
  return generation !== null && provider.isAccountScopeCurrent({ userId, generation });
}

/**
 * Keeps 32 hex digits, which are 128 of the 256 bits.
 */
function drawingStorageHash(text: string): string {
  return createHash('sha256').update(text).digest('hex').slice(0, 32);
}
