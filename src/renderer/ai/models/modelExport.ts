/** Saves a 3D model as a file, in its own format or in one to which the server converts it. */

import { pause } from '../../../shared/async/pause.ts';
import type { ModelConversionAnswer, ModelFormat, TeamConversion } from '../../../shared/channels/threed.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { currentExpectedUserId, type InvokeMain, invokeMain } from '../../bridge/index.ts';
import { type TextKey, textOf } from '../../locales/index.ts';
import { saveDownload } from '../../platform/downloads/downloadActivity.ts';
import { addToast, dismissToast } from '../../ui/index.ts';
import { teamScopeOf } from '../run/teamScope.ts';
import { modelPath } from './modelFiles.ts';

export interface SavedModel {
  assetId: string;
  /** The board that grants access to the model; null for the account's own models. */
  boardId: ProjectId | null;
  name: string;
  /** The job that made the model. Without it, the model can't be converted. */
  jobId: string | null;
}

const FORMATS: readonly ModelFormat[] = ['glb', 'fbx', 'obj'];

export function formatOfFile(path: string): ModelFormat {
  return FORMATS.find((format) => path.toLowerCase().endsWith(`.${format}`)) ?? 'glb';
}

/** Returns the formats in which a model can be saved. `current` is its own format. */
export function exportFormats(current: ModelFormat, { jobId, boardId }: Pick<SavedModel, 'jobId' | 'boardId'>) {
  const isTeam = boardId !== null && teamScopeOf(boardId) !== null;
  const offered = new Set<ModelFormat>([
    current,
    ...(jobId ? (['fbx', 'obj'] as const) : []),
    ...(jobId && isTeam ? (['glb'] as const) : []),
  ]);
  return FORMATS.filter((format) => offered.has(format));
}

export async function saveModel(model: SavedModel, format: ModelFormat | null = null): Promise<void> {
  try {
    const localPath = await modelPath(model.assetId, model.boardId);
    const current = /\.\w+$/.exec(localPath)?.[0] ?? '.glb';
    const file =
      !format || current === `.${format}` ? { source: { localPath }, ext: current } : await convertModel(model, format);
    const defaultName = model.name.toLowerCase().endsWith(file.ext) ? model.name : model.name + file.ext;
    const saved = await saveDownload({ source: file.source, defaultName });
    if (!saved.success && !('canceled' in saved)) throw codedError(saved.error);
  } catch (error) {
    console.warn('[ai] a model could not be saved:', codeOf(error) ?? messageOf(error));
    addToast({ type: 'error', message: textOf(conversionMessage(codeOf(error))) });
  }
}

const MESSAGES: Readonly<Record<string, TextKey>> = {
  threed_convert_provider_not_configured: 'aiTools:model.convertServerMissing',
  threed_convert_server_job_required: 'aiTools:model.convertServerJobRequired',
  threed_convert_source_expired: 'aiTools:model.convertSourceExpired',
  provider_source_expired: 'aiTools:model.convertSourceExpired',
  tripo_task_not_found: 'aiTools:model.convertSourceExpired',
  // The server only converts the account's own jobs, but everybody on a shared board sees the model.
  job_not_found: 'aiTools:model.convertNotOwn',
};

function conversionMessage(code: string | null): TextKey {
  return (code && Object.hasOwn(MESSAGES, code) && MESSAGES[code]) || 'tools:threed.notDownloaded';
}

/** The first answer may already contain the result. */
const TEAM_STATUS_DELAYS_MS = [0, 1_000, 2_000, 4_000, 8_000, 15_000, 30_000, 60_000];

export async function convertModel(
  { jobId, boardId }: SavedModel,
  format: ModelFormat,
  invoke: InvokeMain = invokeMain,
) {
  const teamScope = boardId ? teamScopeOf(boardId) : null;
  const request = { expectedUserId: currentExpectedUserId() ?? '', serverJobId: jobId, format, teamScope };
  // The id stays the same for retries, so that they don't start a second conversion.
  const conversionId = crypto.randomUUID();
  const asked = addToast({ message: textOf('aiTools:model.converting'), duration: 0 });
  try {
    const answer = requireSuccess(await invoke('convert-and-save', { ...request, ...(teamScope && { conversionId }) }));
    if ('url' in answer) {
      if (!answer.url) throw codedError('threed_convert_failed');
      return { source: { url: answer.url }, ext: answer.ext };
    }
    const ext = 'ext' in answer ? answer.ext : `.${format}`;
    let found: TeamConversion | null = 'assetId' in answer ? answer : null;
    for (const delay of TEAM_STATUS_DELAYS_MS) {
      if (delay) {
        await pause(delay);
        const status = requireSuccess(await invoke('convert-and-save', { ...request, statusOnly: true }));
        const all = 'convertedFormats' in status ? status.convertedFormats : [];
        // The server may reuse a conversion, but the list can also contain an earlier one that has failed.
        found =
          all.find((each) => each.conversionId === conversionId) ??
          all.find((each) => each.format === format && !each.failureCode) ??
          null;
      }
      if (found?.failureCode) throw codedError(found.failureCode);
      if (found?.assetId) {
        const source = { assetId: found.assetId, sharedBoardId: boardId };
        // A model with separate materials is saved as an archive. This is only known after the conversion.
        return { source, ext: found.fileExt ? `.${found.fileExt}` : ext };
      }
    }
    throw codedError('threed_convert_failed');
  } finally {
    dismissToast(asked);
  }
}

function requireSuccess(
  answer: ModelConversionAnswer,
): Extract<ModelConversionAnswer, { success: true } | { url: unknown }> {
  if ('error' in answer) throw codedError(answer.error, { message: answer.message });
  if (!answer.success) throw codedError('threed_convert_failed');
  return answer;
}
