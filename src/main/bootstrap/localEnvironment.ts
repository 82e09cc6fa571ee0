import { join } from 'node:path';
import { codeOf, messageOf } from '../../shared/errors/codedError.ts';
import { PROJECT_ROOT } from '../utils/appPaths.ts';

/** Settings of this computer. Values that are there already win over the file, and most computers have none. */
export function readLocalEnvironment(): void {
  try {
    process.loadEnvFile(join(PROJECT_ROOT, '.env'));
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') console.warn('[env] .env could not be read:', messageOf(error));
  }
}
