/**
 * Images that were uploaded while saving a layered document and are not on a board yet. A completed save removes its
 * entry. After a crash, the editor reads the remaining entries at its next start and has the images deleted.
 */
import { codedError } from '../../../shared/errors/codedError.ts';
import { isRecord, type LooseRecord, listOf, recordOf } from '../../../shared/records/looseValues.ts';
import { isAssetId } from '../../../shared/teamAssets/uploadV2Values.ts';
import {
  type DraftStoreAccess,
  type OfAccount,
  readAccountRecord,
  removeAccountRecord,
  writeAccountRecord,
} from './accountRecords.ts';

export interface UnattachedAsset {
  assetId: string;
  assetObjectId: string;
}

const FILE_NAME = 'unattached.json';
/** The maximum for one save. */
const MAX_ASSETS = 2_000;

export function createUnattachedJournal<Scope>({
  scopeOf,
  assertCurrent,
  accountDir,
  serialized,
}: DraftStoreAccess<Scope>) {
  /** `change` returns the new journal and the result. */
  async function update<Result>(
    scope: Scope,
    change: (journal: LooseRecord) => [LooseRecord, Result],
  ): Promise<Result> {
    return serialized(scope, FILE_NAME, async () => {
      assertCurrent(scope);
      const folder = accountDir(scope);
      const [journal, result] = change(recordOf(await readAccountRecord(folder, FILE_NAME)));
      if (Object.keys(journal).length > 0) await writeAccountRecord(folder, FILE_NAME, journal);
      else await removeAccountRecord(folder, FILE_NAME);
      return result;
    });
  }

  return {
    async noteUnattached({ saveId, assets, ...account }: OfAccount & { saveId: string; assets: unknown }) {
      const scope = scopeOf(account);
      requireSaveId(saveId);
      const added = listOf(assets).flatMap(unattachedAsset);
      return update(scope, (journal) => {
        const kept = [...listOf(journal[saveId]), ...added].slice(-MAX_ASSETS);
        return [{ ...journal, [saveId]: kept }, { ok: true as const }];
      });
    },

    async settleUnattached({ saveId, ...account }: OfAccount & { saveId: string }) {
      const scope = scopeOf(account);
      requireSaveId(saveId);
      return update(scope, ({ [saveId]: _settled, ...others }) => [others, { ok: true as const }]);
    },

    /** Removes and returns all entries. The caller adds those again that it could not have deleted. */
    async takeUnattached(account: OfAccount) {
      return update(scopeOf(account), (journal) => {
        const assets = Object.values(journal).flatMap(listOf).flatMap(unattachedAsset);
        return [{}, { ok: true as const, assets }];
      });
    },
  };
}

function requireSaveId(saveId: unknown): void {
  const isValid = typeof saveId === 'string' && /^[\w-]{1,80}$/.test(saveId) && saveId !== '__proto__';
  if (!isValid) throw codedError('image_editor_draft_save_invalid');
}

function unattachedAsset(value: unknown): UnattachedAsset[] {
  if (!isRecord(value)) return [];
  const { assetId, assetObjectId } = value;
  const isNamed = typeof assetObjectId === 'string' && assetObjectId.length >= 1 && assetObjectId.length <= 128;
  return isAssetId(assetId) && isNamed ? [{ assetId, assetObjectId }] : [];
}
