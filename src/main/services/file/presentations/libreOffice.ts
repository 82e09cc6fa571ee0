/** Finds LibreOffice, and prepares the call that converts a file without a window. */
import { withReadableNames } from '../../../../desktop/browser/readableNames.ts';
import { officeChildEnv } from '../../office/officeChildEnv.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';

export interface LibreOfficeExport {
  /** A new folder for the settings of this run. */
  profile: string;
  outputFolder: string;
  sourcePath: string;
  /** The name of an export filter. Only presentations are converted to PDF without one. */
  format?: string;
}

const WINDOWS_FOLDERS = [
  'C:\\Program Files\\LibreOffice\\program\\',
  'C:\\Program Files (x86)\\LibreOffice\\program\\',
];

const SCRIPTING = '/org.openoffice.Office.Common/Security/Scripting';
const INTERNET = '/org.openoffice.Inet/Settings';
const UPDATE_NEVER = '2';

/** A setting of LibreOffice: its path, name and value. */
export type LibreOfficeSetting = readonly [path: string, name: string, value: string];

/**
 * Files may come from anyone. These settings apply to every file that LibreOffice opens, in case one of them has links
 * that `removeExternalLinks` can't find, for example in the old formats or behind a password.
 */
const PROTECTION: readonly LibreOfficeSetting[] = [
  [SCRIPTING, 'DisableMacrosExecution', 'true'],
  [SCRIPTING, 'MacroSecurityLevel', '3'],
  [SCRIPTING, 'BlockUntrustedRefererLinks', 'true'],
  ['/org.openoffice.Office.Calc/Content/Update', 'Link', UPDATE_NEVER],
  ['/org.openoffice.Office.Writer/Content/Update', 'Link', UPDATE_NEVER],
  // Nothing listens on this port, so every request fails.
  [INTERNET, 'ooInetProxyType', '2'],
  [INTERNET, 'ooInetNoProxy', ''],
  [INTERNET, 'ooInetHTTPProxyName', '127.0.0.1'],
  [INTERNET, 'ooInetHTTPProxyPort', '1'],
  [INTERNET, 'ooInetHTTPSProxyName', '127.0.0.1'],
  [INTERNET, 'ooInetHTTPSProxyPort', '1'],
];

export function libreOfficeCandidates(platform: NodeJS.Platform): readonly string[] {
  if (platform !== 'win32') {
    return ['/usr/bin/libreoffice', '/usr/bin/soffice', '/Applications/LibreOffice.app/Contents/MacOS/soffice'];
  }
  return WINDOWS_FOLDERS.flatMap((folder) => [`${folder}soffice.com`, `${folder}soffice.exe`]);
}

export async function findLibreOffice(): Promise<string | null> {
  for (const candidate of libreOfficeCandidates(process.platform)) if (await files.exists(candidate)) return candidate;
  return null;
}

/** Otherwise LibreOffice can't open files with Korean names if the system's language is not installed. */
export const libreOfficeEnvironment = () => withReadableNames(officeChildEnv());

/** Creates the settings of a new profile. */
export async function writeLibreOfficeProfile(
  profile: string,
  settings: readonly LibreOfficeSetting[] = [],
): Promise<void> {
  const items = [...PROTECTION, ...settings].map(
    ([path, name, value]) =>
      `<item oor:path="${path}"><prop oor:name="${name}" oor:op="fuse"><value>${value}</value></prop></item>`,
  );
  const names = 'xmlns:oor="http://openoffice.org/2001/registry" xmlns:xs="http://www.w3.org/2001/XMLSchema"';
  const xml = `<?xml version="1.0" encoding="UTF-8"?>\n<oor:items ${names}>\n${items.join('\n')}\n</oor:items>\n`;
  await files.writeFile(files.join(profile, 'user', 'registrymodifications.xcu'), xml);
}

/** Creates the folders. Returns the arguments of the call and the path of the resulting PDF. */
export async function prepareLibreOfficeExport({
  profile,
  outputFolder,
  sourcePath,
  format = 'pdf:impress_pdf_Export',
}: LibreOfficeExport) {
  await files.ensureDir(outputFolder);
  await writeLibreOfficeProfile(profile);
  const quietly = ['--headless', '--nologo', '--nodefault', '--nolockcheck', '--nofirststartwizard'];
  const work = ['--convert-to', format, '--outdir', outputFolder, sourcePath];
  const name = `${files.basename(sourcePath, files.extname(sourcePath))}.pdf`;
  return {
    args: [`-env:UserInstallation=${files.toFileUrl(profile)}`, ...quietly, ...work],
    pdfPath: files.join(outputFolder, name),
  };
}
