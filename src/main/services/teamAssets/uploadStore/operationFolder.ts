/**
 * The folder of one team upload: a head that names the current record, that record, and the image. A change writes the
 * new record first and then replaces the head, so that a crash leaves either the old or the new state.
 */
import { randomUUID } from 'node:crypto';
import { hasImageMagicForMime } from '../../../../shared/assets/imageSignatures.ts';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { MAX_ASSET_BYTES } from '../../../../shared/limits.ts';
import { sha256Of } from '../../../utils/contentHash.ts';
import { createDurableFiles } from '../../../utils/durableFiles.ts';
import type { LocalFileStorage } from '../../storage/localFileStorageService.ts';
import {
  bodyTextOf,
  exactHead,
  exactRecord,
  GENESIS_DIGEST,
  headOf,
  nextRecord,
  type TeamAssetUploadV2OperationRecord as OperationRecord,
  type OperationSource,
  type RecordChanges,
} from './operationRecord.ts';
import type { SafeFolders } from './safeFolders.ts';

const MAX_HEAD_BYTES = 8 * 1024;
const MAX_RECORD_BYTES = 64 * 1024;
const UUID = '[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}';

const ENTRY_KINDS = [
  { kind: 'head', name: /^head\.json$/, maxBytes: MAX_HEAD_BYTES },
  { kind: 'record', name: /^record-[0-9a-f]{64}\.json$/, maxBytes: MAX_RECORD_BYTES },
  { kind: 'source', name: /^source\.(?:png|jpg|webp)$/, maxBytes: MAX_ASSET_BYTES },
  { kind: 'recordStaging', name: new RegExp(`^\\.record-${UUID}\\.tmp$`), maxBytes: MAX_RECORD_BYTES },
  { kind: 'headStaging', name: new RegExp(`^\\.head-${UUID}\\.tmp$`), maxBytes: MAX_HEAD_BYTES },
] as const;
type EntryKind = (typeof ENTRY_KINDS)[number]['kind'];
type Entries = Record<EntryKind, string[]>;

export function createOperationFolders(storage: LocalFileStorage, folders: SafeFolders) {
  const files = createDurableFiles(storage);
  /**
   * Images that were verified, by path, as long as their files do not change. Hashing all of them at every call would
   * slow down each upload.
   */
  const soundSources = new Map<string, string>();
  /**
   * Records that were read, by folder. Every change adds or removes a file in the folder, which changes its times. Reading
   * all files at every call would slow down each upload while many cancelled ones are kept.
   */
  const records = new Map<string, { fingerprint: string; record: OperationRecord }>();

  /** Returns the names in the folder by kind. Ignores the files of other programs, for example ".DS_Store". */
  async function listEntries(folder: string, maxRecords: 1 | 2): Promise<Entries> {
    const entries: Entries = { head: [], record: [], source: [], recordStaging: [], headStaging: [] };
    const found = (await folders.list(folder)).flatMap((name) => {
      const entry = ENTRY_KINDS.find((known) => known.name.test(name));
      return entry ? { name, entry } : [];
    });
    for (const { name, entry } of found) entries[entry.kind].push(name);
    const isBounded = Object.entries(entries).every(
      ([kind, { length }]) => length <= (kind === 'record' ? maxRecords : 1),
    );
    if (!isBounded) throw corrupt();
    for (const { name, entry } of found) {
      const status = await files.statusOf(storage.join(folder, name));
      if (!status?.isFile() || status.size > entry.maxBytes) throw pathInvalid();
    }
    return entries;
  }

  async function readJson<Value>(file: string, maxBytes: number, check: (value: unknown) => Value): Promise<Value> {
    const unsafe = 'team_asset_upload_v2_store_file_invalid';
    const bytes = await files.read(file, { unsafe, maxBytes });
    if (!bytes || bytes.length < 2) throw codedError(unsafe);
    try {
      return check(JSON.parse(bytes.toString('utf8')));
    } catch (cause) {
      if (codeOf(cause)?.startsWith('team_asset_upload_v2_store_')) throw cause;
      throw codedError('team_asset_upload_v2_store_corrupt', { cause });
    }
  }

  const readHead = (folder: string) => readJson(storage.join(folder, 'head.json'), MAX_HEAD_BYTES, exactHead);
  const readRecord = (folder: string, name: string) =>
    readJson(storage.join(folder, name), MAX_RECORD_BYTES, exactRecord);

  /** Returns the current record. With `repair`, files of an interrupted change are deleted. */
  async function read(folder: string, operationId: string, options: { repair: boolean }): Promise<OperationRecord> {
    const fingerprint = fingerprintOf(await files.statusOf(folder));
    const known = records.get(folder);
    if (known?.fingerprint === fingerprint) return known.record;
    const { record, hasLeftovers } = await readFiles(folder, operationId, options);
    if (!hasLeftovers) records.set(folder, { fingerprint, record });
    return record;
  }

  async function readFiles(folder: string, operationId: string, { repair }: { repair: boolean }) {
    const headInvalid = () => codedError('team_asset_upload_v2_store_head_invalid');
    const entries = await listEntries(folder, 2);
    const head = await readHead(folder);
    if (head.operationId !== operationId) throw headInvalid();
    if (entries.record.length === 0) throw corrupt();
    const current = recordName(head.recordDigest);
    if (!entries.record.includes(current)) throw headInvalid();
    const record = await readRecord(folder, current);
    if (!isSame(head, headOf(record))) throw headInvalid();

    const [source] = entries.source;
    const needsSource = isSourceNeeded(record);
    if (source ? source !== sourceName(record) : needsSource) throw sourceInvalid();
    if (source) await requireSoundSource(folder, record);
    const leftovers = [
      ...entries.recordStaging,
      ...entries.headStaging,
      ...entries.record.filter((name) => name !== current),
    ];
    if (source && !needsSource) leftovers.push(source);
    if (repair && leftovers.length > 0) {
      for (const name of leftovers) await storage.removeFile(storage.join(folder, name));
      await files.flushFolder(folder);
    }
    return { record, hasLeftovers: leftovers.length > 0 };
  }

  async function readSource(folder: string, record: OperationRecord): Promise<Uint8Array> {
    const bytes = await files.read(storage.join(folder, sourceName(record)), {
      unsafe: 'team_asset_upload_v2_store_source_invalid',
      maxBytes: record.sizeBytes,
    });
    const isWhole = bytes?.length === record.sizeBytes && hasImageMagicForMime(bytes, record.mimeType);
    if (!isWhole || (await sha256Of(bytes)) !== record.sourceAssetId) throw sourceInvalid();
    return bytes;
  }

  async function requireSoundSource(folder: string, record: OperationRecord): Promise<void> {
    const path = storage.join(folder, sourceName(record));
    const status = await files.statusOf(path);
    const fingerprint = `${record.sourceAssetId} ${fingerprintOf(status)}`;
    if (status?.isFile() && soundSources.get(path) === fingerprint) return;
    await readSource(folder, record);
    soundSources.set(path, fingerprint);
  }

  return {
    read,
    readSource,

    async removeSource(folder: string, record: OperationRecord): Promise<void> {
      const path = storage.join(folder, sourceName(record));
      records.delete(folder);
      await storage.removeFile(path);
      soundSources.delete(path);
      await files.flushFolder(folder);
    },

    /** Writes a complete new operation into a folder that does not exist yet. */
    async writeNew(folder: string, record: OperationRecord, { bytes }: OperationSource): Promise<void> {
      await storage.makeDir(folder, { mode: 0o700 });
      await files.writeNew(storage.join(folder, sourceName(record)), bytes);
      await files.writeNew(storage.join(folder, recordName(record.recordDigest)), jsonText(record));
      await files.writeNew(storage.join(folder, 'head.json'), jsonText(headOf(record)));
      await files.flushFolder(folder);
    },

    async update(folder: string, record: OperationRecord, changes: RecordChanges, now: Date): Promise<OperationRecord> {
      const current = await read(folder, record.operationId, { repair: true });
      if (current.recordDigest !== record.recordDigest) throw conflict();
      // Two changes can have the same time.
      records.delete(folder);
      const next = nextRecord(current, changes, now);
      const publish = async (name: string, value: object, staging: string, beforeRename = async () => {}) => {
        const path = storage.join(folder, staging);
        try {
          await files.writeNew(path, jsonText(value));
          await beforeRename();
          await storage.rename(path, storage.join(folder, name));
          await files.flushFolder(folder);
        } finally {
          await storage.removeFile(path).catch(() => {}); // The next read deletes it.
        }
      };
      // Don't overwrite a change that another process has made in the same folder.
      const requireSameHead = async () => {
        const head = await parsedOrNull(storage.join(folder, 'head.json'));
        if (JSON.stringify(head) === JSON.stringify(headOf(current))) return;
        throw codedError('team_asset_upload_v2_store_head_conflict');
      };
      await publish(recordName(next.recordDigest), next, `.record-${randomUUID()}.tmp`);
      await requireSameHead();
      await publish('head.json', headOf(next), `.head-${randomUUID()}.tmp`, requireSameHead);
      await storage.removeFile(storage.join(folder, recordName(current.recordDigest)));
      await files.flushFolder(folder);
      return next;
    },

    /** Returns the size of the image in a folder that is being written or deleted, or null if there is none. */
    async checkStaging(folder: string): Promise<number | null> {
      const [source] = (await listEntries(folder, 1)).source;
      return source ? ((await files.statusOf(storage.join(folder, source)))?.size ?? null) : null;
    },

    /**
     * Returns the record of an operation that was written completely but not moved into place, or null if it is
     * incomplete.
     */
    async readStaging(folder: string, accountId: string, operationId: string): Promise<OperationRecord | null> {
      const entries = await listEntries(folder, 1);
      const [[headName], [name], [source]] = [entries.head, entries.record, entries.source];
      const headJson = headName && (await parsedOrNull(storage.join(folder, headName)));
      const head = headJson ? exactHead(headJson) : null;
      if (head && (head.operationId !== operationId || head.revision !== 1 || head.state !== 'prepared'))
        throw conflict();
      const recordJson = name && (await parsedOrNull(storage.join(folder, name)));
      const record = recordJson ? exactRecord(recordJson) : null;
      if (record && !isFirstOf(record, accountId, operationId)) throw conflict();
      if (record && recordName(record.recordDigest) !== name) throw conflict();
      if (head && record && !isSame(head, headOf(record))) throw conflict();
      const isComplete = head && record && source && Object.values(entries).flat().length === 3;
      if (!isComplete) return null;
      if (source !== sourceName(record)) throw conflict();
      const size = (await files.statusOf(storage.join(folder, source)))?.size ?? 0;
      if (size > record.sizeBytes) throw conflict();
      if (size < record.sizeBytes) return null;
      await requireSoundSource(folder, record);
      return record;
    },

    /** A staging folder next to its operation may be deleted only if it contains the same record. */
    async requireCopyOf(staging: string, record: OperationRecord): Promise<void> {
      const entries = await listEntries(staging, 1);
      if (entries.head.length === 0) return;
      const staged = await read(staging, record.operationId, { repair: true });
      if (bodyTextOf(staged) !== bodyTextOf(record)) throw conflict();
    },

    /** A folder that is being deleted may lack files, but must not contain files of another operation. */
    async checkDeleted(folder: string, accountId: string, operationId: string, digest: string): Promise<void> {
      const entries = await listEntries(folder, 2);
      const head = entries.head.length > 0 ? await readHead(folder) : null;
      if (head && (head.operationId !== operationId || head.recordDigest !== digest)) throw conflict();
      for (const name of entries.record) {
        if (name !== recordName(digest)) throw conflict();
        const record = await readRecord(folder, name);
        if (record.accountId !== accountId || record.operationId !== operationId) throw conflict();
        if (head && !isSame(head, headOf(record))) throw conflict();
      }
    },
  };

  /** Returns null if a crash has left the file incomplete. */
  async function parsedOrNull(file: string): Promise<unknown> {
    const text = await storage.readFile(file, 'utf8');
    try {
      return JSON.parse(text);
    } catch {
      return null;
    }
  }
}

function fingerprintOf(status: Awaited<ReturnType<ReturnType<typeof createDurableFiles>['statusOf']>>): string {
  return JSON.stringify([status?.ino, status?.size, status?.mtimeMs, status?.ctimeMs]);
}

function isFirstOf(record: OperationRecord, accountId: string, operationId: string): boolean {
  const { state, revision, previousDigest } = record;
  const isFirst = state === 'prepared' && revision === 1 && previousDigest === GENESIS_DIGEST;
  return isFirst && record.accountId === accountId && record.operationId === operationId;
}

/** A finished upload no longer needs its image, unless it can still be retried and no retry has a copy. */
function isSourceNeeded({ state, retryEligible, retryTransferState }: OperationRecord): boolean {
  return state !== 'renderer_acked' || (retryEligible === true && retryTransferState !== 'prepared');
}

function recordName(digest: string): string {
  return `record-${digest}.json`;
}

function sourceName({ fileExt }: OperationRecord): string {
  return `source.${fileExt}`;
}

function jsonText(value: object): string {
  return `${JSON.stringify(value, null, 2)}\n`;
}

function isSame(one: object, other: object): boolean {
  return JSON.stringify(one) === JSON.stringify(other);
}

export function corrupt(): Error {
  return codedError('team_asset_upload_v2_store_corrupt');
}

export function conflict(): Error {
  return codedError('team_asset_upload_v2_store_conflict');
}

export function sourceInvalid(): Error {
  return codedError('team_asset_upload_v2_store_source_invalid');
}

function pathInvalid(): Error {
  return codedError('team_asset_upload_v2_store_path_invalid');
}
