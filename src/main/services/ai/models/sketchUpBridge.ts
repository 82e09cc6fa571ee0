/**
 * Passes models to SketchUp through two files: the extension writes one to show that it is running, and reads the other
 * to learn which model to import.
 */
import { randomUUID } from 'node:crypto';
import { tmpdir } from 'node:os';
import type { SketchUpImportRequest } from '../../../../shared/channels/threed.ts';
import { parsedJson, recordOf } from '../../../../shared/records/looseValues.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';

/**
 * The extension uses these same file names, so a change here needs the matching change there.
 */
export const SKETCHUP_BRIDGE_STATUS_FILE = 'tarvexboard_status.json';
export const SKETCHUP_BRIDGE_IMPORT_FILE = 'tarvexboard_import.json';
export const SKETCHUP_BRIDGE_HEARTBEAT_STALE_MS = 15_000;

/**
 * Both ends of the range count as fresh: an age of 0 and one of 15,000 ms pass, while a heartbeat
 * from the future does not. A missing heartbeat gives NaN, which fails both comparisons.
 */
export function isFreshSketchUpBridgeStatus(text: string, nowMs: number): boolean {
  const { status, heartbeatAtMs } = recordOf(parsedJson(text));
  const age = nowMs - Number(heartbeatAtMs ?? Number.NaN);
  return status === 'ok' && age >= 0 && age <= SKETCHUP_BRIDGE_HEARTBEAT_STALE_MS;
}

export function createSketchUpBridge({ folder = tmpdir, now = Date.now } = {}) {
  async function isConnected(): Promise<boolean> {
    // A failed read becomes empty text, so a status file that does not exist does not make this
    // line throw.
    const text = await files.readFile(files.join(folder(), SKETCHUP_BRIDGE_STATUS_FILE), 'utf8').catch(() => '');
    return isFreshSketchUpBridgeStatus(text, now());
  }

  return {
    isConnected,

    async send(path: string): Promise<SketchUpImportRequest & { success: true }> {
      // The query and fragment are cut only for the extension test: `chair.glb?v=2` counts as
      // `.glb`, but the request carries the path as given.
      const [bare = ''] = String(path).split(/[?#]/);
      if (!['.glb', '.gltf'].includes(files.extname(bare).toLowerCase())) {
        throw new Error('SketchUp bridge supports GLB/glTF files only.');
      }
      if (!(await isConnected())) throw new Error('SketchUp bridge is not connected or heartbeat is stale.');
      // The fresh id keeps two requests for the same path distinguishable.
      const request = { path, requestId: `sketchup_${randomUUID()}`, requestedAtMs: now() };
      // Write the file atomically, because SketchUp may be reading it.
      files.writeFileAtomicSync(files.join(folder(), SKETCHUP_BRIDGE_IMPORT_FILE), JSON.stringify(request));
      return { success: true, ...request };
    },
  };
}
