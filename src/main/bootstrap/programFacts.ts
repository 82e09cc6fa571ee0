import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { PROJECT_ROOT } from '../utils/appPaths.ts';

/**
 * The release information in the program's own folder. `npm run package` writes all fields; a source tree has only a
 * version.
 */
interface ProgramFacts {
  version: string;
  packaged: boolean;
  /** The release feed, and the public key that verifies the signatures of releases. */
  updates: { feed: string; publicKey: string } | null;
}

const {
  version,
  packaged = false,
  updates = null,
} = JSON.parse(readFileSync(join(PROJECT_ROOT, 'package.json'), 'utf8'));

export const PROGRAM: ProgramFacts = Object.freeze({ version, packaged, updates });
