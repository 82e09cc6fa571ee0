/**
 * Entry point of every process of the program. The office editors are separate programs and load none of these modules.
 */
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
  // Caching the compiled code halves the time until the splash appears, from the second start on.
  enableCompileCache();
  const { startProgram } = await import('./startProgram.ts');
  await startProgram();
}
