/** Opens the local database. If its file is damaged, the user decides how to go on; the file itself is always kept. */
import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Application, Dialogs } from '../../desktop/contract.ts';
import { type PromptLanguage, promptLanguage } from '../../shared/constants/closePromptTexts.ts';
import { codeOf, messageOf } from '../../shared/errors/codedError.ts';
import { DATABASE_DAMAGED, replaceDamagedFile, usableBackupTime } from '../db/damagedFile.ts';
import { getDb, initDb, resolveDbPath } from '../db/index.ts';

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
    if (codeOf(error) !== DATABASE_DAMAGED) throw error;
    console.error('[main] the local database is damaged:', messageOf(error));
    const copyTime = usableBackupTime(filePath);
    const choice = await askForRecoveryChoice(dialogs, { filePath, copyTime, locale: application.locale });
    if (choice === 'quit') application.exit(0);
    const keptAs = replaceDamagedFile(filePath, { withCopy: choice === 'copy' });
    console.warn('[main] started with', choice, 'and kept the damaged database as', keptAs);
    await initDb();
  }
  getDb().init();
}

const TEXTS = {
  ko: {
    damaged: '이 컴퓨터에 저장된 데이터가 손상되어 열 수 없어요',
    missing: '이 컴퓨터에 저장된 데이터 파일을 찾을 수 없어요',
    shared: '프로젝트와 보드, AI 기록은 서버에 있어 그대로예요. 내 라이브러리 목록은 이 컴퓨터에만 있어요.',
    copy: (time: string) =>
      `복사본으로 시작: 라이브러리가 ${time} 상태로 돌아가요. 그 뒤에 추가한 항목은 보이지 않아요.`,
    empty: '비우고 시작: 라이브러리가 비어 있는 상태로 시작해요.',
    kept: (folder: string) => `손상된 파일은 지우지 않고 여기에 남겨 둬요: ${folder}`,
    buttons: { copy: '복사본으로 시작', empty: '비우고 시작', quit: '종료' },
  },
  en: {
    damaged: 'The data stored on this computer is damaged and cannot be opened',
    missing: 'The file with the data stored on this computer is missing',
    shared: 'Your projects, boards and AI history are safe on the server. Only your own library list is kept here.',
    copy: (time: string) =>
      `Start from the copy: your library goes back to ${time}. Items that you added later will be missing.`,
    empty: 'Start empty: your library starts with no items.',
    kept: (folder: string) => `The damaged file is not deleted. You will find it here: ${folder}`,
    buttons: { copy: 'Start from the copy', empty: 'Start empty', quit: 'Quit' },
  },
} satisfies Record<PromptLanguage, object>;

async function askForRecoveryChoice(
  dialogs: Pick<Dialogs, 'message'>,
  { filePath, copyTime, locale }: { filePath: string; copyTime: Date | null; locale: string },
): Promise<Choice> {
  const texts = TEXTS[promptLanguage(locale)];
  const choices: readonly Choice[] = copyTime ? ['copy', 'empty', 'quit'] : ['empty', 'quit'];
  const time = copyTime?.toLocaleString(locale, { dateStyle: 'medium', timeStyle: 'short' });
  const isMissing = !existsSync(filePath);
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
  return choices[pressed] ?? 'quit';
}
