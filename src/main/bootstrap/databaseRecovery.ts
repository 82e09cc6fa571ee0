/** Opens the local database. If its file is damaged, the user decides how to go on; the file itself is always kept. */
import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Application, Dialogs } from '../../desktop/contract.ts';
import { codeOf, messageOf } from '../../shared/errors/codedError.ts';
import { DATABASE_DAMAGED, replaceDamagedFile, usableBackupTime } from '../db/damagedFile.ts';
import { getDb, initDb, resolveDbPath } from '../db/index.ts';
import { mainTexts } from '../locales/index.ts';

/**
 * The values are also the keys of the button texts.
 */
type Choice = 'copy' | 'empty' | 'quit';

interface RecoveryHost {
  application: Pick<Application, 'locale' | 'exit'>;
  dialogs: Pick<Dialogs, 'message'>;
}

export async function openLocalDatabase({ application, dialogs }: RecoveryHost): Promise<void> {
  const filePath = resolveDbPath(process.env);
  try {
    await initDb();
  } catch (error) {
    // Other failures go to the caller, because replacing the file is an answer to damage alone.
    if (codeOf(error) !== DATABASE_DAMAGED) throw error;
    console.error('[main] the local database is damaged:', messageOf(error));
    const copyTime = usableBackupTime(filePath);
    const choice = await askForRecoveryChoice(dialogs, { filePath, copyTime, locale: application.locale });
    // Nothing below may run after "quit": the next statement replaces the file for whatever choice
    // reaches it.
    if (choice === 'quit') application.exit(0);
    // Must come before the second `initDb`, which would otherwise meet the same damaged file. If
    // it throws, the start fails with that error.
    const keptAs = replaceDamagedFile(filePath, { withCopy: choice === 'copy' });
    console.warn('[main] started with', choice, 'and kept the damaged database as', keptAs);
    await initDb();
  }
  getDb().init();
}

async function askForRecoveryChoice(
  dialogs: Pick<Dialogs, 'message'>,
  { filePath, copyTime, locale }: { filePath: string; copyTime: Date | null; locale: string },
): Promise<Choice> {
  const texts = mainTexts(locale).database;
  // The order is that of the buttons, so the pressed index leads back to the choice. Without a
  // copy, 0 means "empty" and 1 means "quit".
  const choices: readonly Choice[] = copyTime ? ['copy', 'empty', 'quit'] : ['empty', 'quit'];
  const time = copyTime?.toLocaleString(locale, { dateStyle: 'medium', timeStyle: 'short' });
  const isMissing = !existsSync(filePath);
  // A missing file can't be kept, so this becomes false and the filter below drops the line, as it
  // does for an absent copy time.
  const kept = !isMissing && texts.kept(dirname(filePath));
  const lines = [texts.shared, time && texts.copy(time), texts.empty, kept];
  const quit = choices.indexOf('quit');
  const pressed = await dialogs.message({
    type: 'warning',
    title: 'Tarvexbrd',
    message: isMissing ? texts.missing : texts.damaged,
    detail: lines.filter(Boolean).join('\n\n'),
    buttons: choices.map((choice) => texts.buttons[choice]),
    defaultId: 0,
    cancelId: quit,
  });
  // An index outside the list, such as -1, changes nothing on disk.
  return choices[pressed] ?? 'quit';
}
