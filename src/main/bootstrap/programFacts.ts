import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { PROJECT_ROOT } from '../utils/appPaths.ts';

/** What the program's own folder says of it. `npm run package` writes all of it; a checkout has a version only. */
interface ProgramFacts {
  version: string;
  packaged: boolean;
  /** The release feed, and the public key that its releases must be signed for. */
  updates: { feed: string; publicKey: string } | null;
}

const {
  version,
  packaged = false,
  updates = null,
} = JSON.parse(readFileSync(join(PROJECT_ROOT, 'package.json'), 'utf8'));

export const PROGRAM: ProgramFacts = Object.freeze({ version, packaged, updates });
