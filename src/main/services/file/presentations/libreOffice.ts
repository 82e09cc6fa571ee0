/** Finds LibreOffice, and prepares the call that converts a file without a window. */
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

/** Files may come from anyone, so their macros must not run. */
const NO_MACROS = `<?xml version="1.0" encoding="UTF-8"?>
<oor:items xmlns:oor="http://openoffice.org/2001/registry" xmlns:xs="http://www.w3.org/2001/XMLSchema" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance">
<item oor:path="/org.openoffice.Office.Common/Security/Scripting"><prop oor:name="DisableMacrosExecution" oor:op="fuse"><value>true</value></prop></item>
<item oor:path="/org.openoffice.Office.Common/Security/Scripting"><prop oor:name="MacroSecurityLevel" oor:op="fuse"><value>3</value></prop></item>
<item oor:path="/org.openoffice.Office.Common/Security/Scripting"><prop oor:name="BlockUntrustedRefererLinks" oor:op="fuse"><value>true</value></prop></item>
</oor:items>
`;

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

/** Creates the folders. Returns the arguments of the call and the path of the resulting PDF. */
export async function prepareLibreOfficeExport({
  profile,
  outputFolder,
  sourcePath,
  format = 'pdf:impress_pdf_Export',
}: LibreOfficeExport) {
  await files.ensureDir(outputFolder);
  await files.writeFile(files.join(profile, 'user', 'registrymodifications.xcu'), NO_MACROS);
  const quietly = ['--headless', '--nologo', '--nodefault', '--nolockcheck', '--nofirststartwizard'];
  const work = ['--convert-to', format, '--outdir', outputFolder, sourcePath];
  const name = `${files.basename(sourcePath, files.extname(sourcePath))}.pdf`;
  return {
    args: [`-env:UserInstallation=${files.toFileUrl(profile)}`, ...quietly, ...work],
    pdfPath: files.join(outputFolder, name),
  };
}
