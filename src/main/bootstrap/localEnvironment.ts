import { join } from 'node:path';
import { codeOf, messageOf } from '../../shared/errors/codedError.ts';
import { PROJECT_ROOT } from '../utils/appPaths.ts';

/** Reads the settings file of this computer, if there is one. Existing environment values take precedence. */
export function readLocalEnvironment(): void {
  try {
    process.loadEnvFile(join(PROJECT_ROOT, '.env'));
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') console.warn('[env] .env could not be read:', messageOf(error));
  }
}
