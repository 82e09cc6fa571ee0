/** The format version of board content, and the migrations from older versions. */
import { isRecord, type LooseRecord } from '../../records/looseValues.ts';
import { isBoardBodyLoaded } from '../rows/boardBodyLoadState.ts';

export const BOARD_SNAPSHOT_SCHEMA_VERSION = 1;

/**
 * The version of all content that was stored before there was a version field. Content without a version must get this
 * one and not the current one; otherwise later migrations would be skipped.
 */
export const BOARD_SNAPSHOT_LEGACY_VERSION = 1;

type Migration = (board: LooseRecord) => LooseRecord;

/** The migration for version v converts content from version v to v + 1. */
export const BOARD_SCHEMA_MIGRATIONS: Readonly<Record<number, Migration>> = Object.freeze({});

export function normalizeBoardSchemaVersion(value: unknown): number | null {
  if (typeof value !== 'number' && typeof value !== 'string') return null;
  const version = Number(value);
  return Number.isInteger(version) && version >= 1 ? version : null;
}

/** Returns whether a newer version of the program has written the content. Such a board must never be saved. */
export function isBoardSchemaFromFuture(board: LooseRecord | null | undefined): boolean {
  return (normalizeBoardSchemaVersion(board?.schemaVersion) ?? 0) > BOARD_SNAPSHOT_SCHEMA_VERSION;
}

export function migrateBoardSchema<Value>(board: Value): Value {
  if (!isRecord(board) || !isBoardBodyLoaded(board)) return board;
  const source = normalizeBoardSchemaVersion(board.schemaVersion) ?? BOARD_SNAPSHOT_LEGACY_VERSION;
  let migrated: LooseRecord = board;
  for (let version = source; version < BOARD_SNAPSHOT_SCHEMA_VERSION; version += 1) {
    const migrate = BOARD_SCHEMA_MIGRATIONS[version];
    if (!migrate) throw new Error(`board_schema_migration_step_missing:v${version}`);
    migrated = migrate(migrated);
  }
  const schemaVersion = Math.max(source, BOARD_SNAPSHOT_SCHEMA_VERSION);
  return (migrated.schemaVersion === schemaVersion ? migrated : { ...migrated, schemaVersion }) as Value;
}
