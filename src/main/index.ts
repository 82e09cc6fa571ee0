/** Where every process of the program begins. The office editors are programs of their own and load nothing of this one. */
import { enableCompileCache } from 'node:module';
import { OFFICE_DESKTOP_FLAG, resolveOfficeDesktopEnabled } from '../shared/office/officeDesktopSwitch.ts';
import { PROGRAM } from './bootstrap/programFacts.ts';

const OFFICE_PROCESS_ARGUMENT = '--tarvexbrd-office=';

if (process.argv.some((argument) => argument.startsWith(OFFICE_PROCESS_ARGUMENT))) {
  const value = process.env[OFFICE_DESKTOP_FLAG];
  const allowed = resolveOfficeDesktopEnabled({ value, packaged: PROGRAM.packaged, platform: process.platform });
  if (!allowed) process.exit(0);
  const { startOfficeProcess } = await import('./services/office/editor/startOfficeProcess.ts');
  await startOfficeProcess();
} else {
  // Keeps the compiled code, which halves the time until the splash from the second start on.
  enableCompileCache();
  const { startProgram } = await import('./startProgram.ts');
  await startProgram();
}
