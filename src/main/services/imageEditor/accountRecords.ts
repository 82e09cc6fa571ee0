/** Small JSON records that the image editor stores for each account, next to the drafts of its documents. */
import { readJsonIfSound } from '../../utils/damagedFiles.ts';
import { createDurableFiles } from '../../utils/durableFiles.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';

/** Functions of the draft store that the records next to it use. */
export interface DraftStoreAccess<Scope> {
  /** Throws if the page belongs to another account than the signed-in one. */
  scopeOf(payload: OfAccount): Scope;
  assertCurrent(scope: Scope): void;
  accountDir(scope: Scope): string;
  /** Runs one task at a time for each account and name. */
  serialized<Result>(scope: Scope, name: string, task: () => Promise<Result>): Promise<Result>;
}

export interface OfAccount {
  expectedAccountUserId: string;
}

const durable = createDurableFiles();

/** Throws if the record can't be read at the moment. If it is missing or damaged, it can be created again. */
export async function readAccountRecord(folder: string, name: string): Promise<unknown> {
  return readJsonIfSound(files.join(folder, name), files);
}

export async function writeAccountRecord(folder: string, name: string, value: object): Promise<void> {
  await durable.openFolder(folder, { create: true, unsafe: 'image_editor_draft_failed' });
  const path = files.join(folder, name);
  await files.removeFile(`${path}.next`);
  await durable.replace(path, JSON.stringify(value), `${path}.next`);
}

export async function removeAccountRecord(folder: string, name: string): Promise<void> {
  await files.removeFile(files.join(folder, name));
}
