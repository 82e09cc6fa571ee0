import { join } from 'node:path';
import { ensureLocalCloud } from '../cloud/ensureLocalCloud.ts';
import { systemFolder } from '../src/desktop/application/systemFolders.ts';
import { FULL_PRODUCT } from './fullProduct.ts';

/**
 * Starts the local cloud if it isn't running, and sets the environment variables from which the program reads its
 * addresses.
 */
export async function startLocalCloud(): Promise<void> {
  const cloud = await ensureLocalCloud({ folder: join(systemFolder('appData'), 'tarvexbrd-cloud') });
  Object.assign(process.env, { ...FULL_PRODUCT, ...process.env, ...cloud });
}
