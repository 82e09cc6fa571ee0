/** Textures used to be recorded as "Texture Extraction". This renames them to "Get Texture", which lists use. */
import type { LegacyLabelAnswer } from '../../../shared/channels/history.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import { withImpliedMetadata } from '../../../shared/history/canonicalHistoryMetadata.ts';
import { updatesToHistoryRow } from '../../../shared/history/historyFields.ts';
import type { HistoryParts } from './historyParts.ts';

const OLD_NAME = 'Texture Extraction';
const NAME = 'Get Texture';
const TYPE = 'TEXTURE_EXTRACTION';

/**
 * Renames the local copy first, then the server's entries. A failed local rename rejects the whole
 * call, while a failed remote one is only logged and reported as `remoteSkipped`, so the local
 * count still reaches the caller.
 */
export function createLegacyLabelMigration({ accounts, local, reads, writes, runWrite, openUser }: HistoryParts) {
  return async function migrateLegacyLabels(): Promise<LegacyLabelAnswer> {
    const localChanges = await local.renameEngine(OLD_NAME, NAME);
    const answer = { success: true, localChanges, remoteChanges: 0 } as const;
    try {
      // Spread last, so that the counted `remoteChanges` replaces the 0 from `answer`. A skipped
      // run brings no count and keeps the 0.
      return { ...answer, ...(await renameOnServer()) };
    } catch (error) {
      console.warn('[history:migrate-legacy-labels] remote migration skipped:', messageOf(error));
      return { ...answer, remoteSkipped: true, remoteError: messageOf(error) };
    }
  };

  async function renameOnServer() {
    const user = await openUser();
    if (user.error) return { remoteSkipped: true, remoteReason: user.error };
    const { userId, expectedAccountScope } = user;
    // Runs before each update, because the user may switch accounts while an earlier update is
    // awaited. The error ends the loop, and entries updated before it stay renamed.
    const assertCurrent = () => {
      if (accounts.isAccountScopeCurrent(expectedAccountScope)) return;
      throw codedError('history_label_migration_account_changed');
    };
    const ids = await reads.findIdsByEngineName(user, TYPE, OLD_NAME);
    if (ids.length === 0) return { remoteSkipped: false };

    const changes = updatesToHistoryRow(withImpliedMetadata({ engineName: NAME }, TYPE));
    const write = async () => {
      let remoteChanges = 0;
      for (const id of ids) {
        assertCurrent();
        const outcome = await writes.updateHistoryById(id, userId, changes, null);
        // An update without an outcome counts as 0 changes.
        remoteChanges += outcome?.historyIds.length ?? 0;
      }
      return remoteChanges;
    };
    return { remoteChanges: await runWrite({ userId, expectedAccountScope, write }), remoteSkipped: false };
  }
}
