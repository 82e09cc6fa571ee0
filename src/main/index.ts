/**
 * Entry point of every process of the program. The office editors are separate programs and load none of these modules.
 */
import { enableCompileCache } from 'node:module';
import { privateTempFolder } from '../desktop/application/privateFolder.ts';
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
  cacheCompiledCode();
  const { startProgram } = await import('./startProgram.ts');
  await startProgram();
}

/**
 * Halves the time until the splash appears, from the second start on. Node's usual folder is open to all users of the
 * computer, and code that somebody else puts there would run in this program.
 */
function cacheCompiledCode(): void {
  try {
    enableCompileCache(privateTempFolder('tarvexbrd-compile-cache'));
  } catch {
    // Without a writable temporary folder, the start takes longer.
  }
}
