/** What the system offers beside windows, each made on its own from what it needs. */
export { createClipboard } from './clipboard.ts';
export { createDialogs } from './dialogs/dialogs.ts';
export { createPageDialogs } from './dialogs/pageDialogs.ts';
export { createScriptedDialogs, type ScriptedDialogs, type ShownDialog } from './dialogs/scriptedDialogs.ts';
export { answerWithFile } from './fileAnswer.ts';
export { createPower } from './power.ts';
export { printToPdf } from './printToPdf.ts';
export { registerProtocol } from './protocolRegistration.ts';
export { createRender } from './render.ts';
export { createSchemes } from './schemes.ts';
export { createSecrets } from './secrets.ts';
export { createRecordingShell, createShell, type OpenedThing } from './shell.ts';
export { isNewerVersion, type Release, type SignedRelease, signRelease } from './updater/release.ts';
export { createUpdater } from './updater/updater.ts';
