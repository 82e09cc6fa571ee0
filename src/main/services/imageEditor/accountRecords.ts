/** Small JSON records that the image editor keeps for each account, beside the working copies of its documents. */
import { createDurableFiles } from '../../utils/durableFiles.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';

/** What the store of the working copies lends to the records beside them. */
export interface DraftStoreAccess<Scope> {
  /** Throws when the page belongs to another account than the one that is signed in. */
  scopeOf(payload: OfAccount): Scope;
  assertCurrent(scope: Scope): void;
  accountDir(scope: Scope): string;
  /** One task at a time for each account and name. */
  serialized<Result>(scope: Scope, name: string, task: () => Promise<Result>): Promise<Result>;
}

export interface OfAccount {
  expectedAccountUserId: string;
}

const durable = createDurableFiles();

/** Null for a record that is missing or unreadable: each of them can be made anew. */
export async function readAccountRecord(folder: string, name: string): Promise<unknown> {
  return files.readJson(files.join(folder, name));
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
