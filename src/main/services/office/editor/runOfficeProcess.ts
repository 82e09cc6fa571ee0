/** Runs one editor: sets its profile, answers its questions about the host, and loads its bundle. */
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Application, ChannelRegistry } from '../../../../desktop/contract.ts';
import { setupEditorEmbed } from './editorEmbed.ts';
import {
  type EditorKind,
  findEditorBundle,
  OFFICE_KINDS,
  officeRoot,
  officeUserDataDir,
  sheetsSidecarPath,
} from './officeProcess.ts';

/** Fixed answers: the editors show no AI panel and use the light theme. */
const SHELL_ANSWERS: Readonly<Record<string, unknown>> = Object.freeze({
  'app:get-ai-panel-prefs': Object.freeze({ showAiSidebar: false, openInNewDocs: false }),
  'app:get-theme': 'light',
  'app:get-auto-save-default': false,
  'drive:ai-enabled': false,
});
/** The other editors take the lock themselves. */
const LOCKED_HERE: readonly EditorKind[] = ['hwp', 'sheets'];
const WRONG_KIND = 2;

export interface OfficeHost {
  application: Pick<
    Application,
    | 'argv'
    | 'exit'
    | 'folder'
    | 'packaged'
    | 'quit'
    | 'resourcesPath'
    | 'setName'
    | 'setUserDataFolder'
    | 'takeInstanceLock'
  >;
  channels: Pick<ChannelRegistry, 'handle'>;
}

export async function runOfficeProcess(
  { application: app, channels }: OfficeHost,
  kind: EditorKind | 'invalid' | null,
  { root = officeRoot(app), env = process.env }: { root?: string; env?: NodeJS.ProcessEnv } = {},
): Promise<void> {
  if (kind === 'invalid' || kind === null) return app.exit(WRONG_KIND);
  const file = app.argv.find((argument) => OFFICE_KINDS[kind].test(argument) && path.isAbsolute(argument));
  app.setName('Tarvexbrd Office');
  app.setUserDataFolder(officeUserDataDir(app, kind, file));
  env.VELDOFFICE_LANG ??= 'ko';
  if (kind === 'sheets') env.XLSX_SIDECAR_PATH = sheetsSidecarPath(app);
  // Another process has already opened this file.
  if (LOCKED_HERE.includes(kind) && !(await app.takeInstanceLock())) return app.quit();
  for (const [channel, answer] of Object.entries(SHELL_ANSWERS)) channels.handle(channel, () => answer);
  const bundle = findEditorBundle(root, kind);
  if (!bundle) return app.exit(WRONG_KIND);
  await setupEditorEmbed({ kind, readBundle: () => readFileSync(bundle, 'utf8') });
  await import(pathToFileURL(bundle).href);
}
