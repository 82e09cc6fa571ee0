/**
 * Creates the host of one editor. No modules of the board application are loaded, and the first window is the editor's
 * own.
 */
import { join } from 'node:path';
import { createDesktop } from '../../../../desktop/index.ts';
import { PROGRAM } from '../../../bootstrap/programFacts.ts';
import { PROJECT_ROOT } from '../../../utils/appPaths.ts';
import { officeKindFromArgv } from './officeProcess.ts';
import { runOfficeProcess } from './runOfficeProcess.ts';

export async function startOfficeProcess(): Promise<void> {
  const { version, packaged } = PROGRAM;
  const pagesFolder = join(import.meta.dirname, '..', 'pages');
  const desktop = createDesktop({ version, packaged, resourcesPath: PROJECT_ROOT, pagesFolder });
  await runOfficeProcess(desktop, officeKindFromArgv(process.argv));
}
