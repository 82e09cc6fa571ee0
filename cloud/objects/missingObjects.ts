/** Creates objects when a client first reads them, for example the pictures of a large catalog. */
import { createSingleFlight } from '../../src/shared/async/singleFlight.ts';
import type { ObjectStore } from '../contract.ts';
import type { ObjectFacts, ObjectFiles } from './files.ts';

export type MissingObjects = ReturnType<typeof createMissingObjects>;

export function createMissingObjects(files: Pick<ObjectFiles, 'head' | 'write'>) {
  const makers: Parameters<ObjectStore['makeMissing']>[] = [];
  const flights = createSingleFlight<ObjectFacts | null>();

  return {
    makeMissing: (...maker: Parameters<ObjectStore['makeMissing']>) => void makers.push(maker),

    async find(bucket: string, key: string): Promise<ObjectFacts | null> {
      const [, , make] = makers.find(([place, prefix]) => place === bucket && key.startsWith(prefix)) ?? [];
      if (!make) return null;
      return flights.run(`${bucket} ${key}`, async () => {
        const made = await make(key);
        if (made) await files.write(bucket, key, made.bytes, made.contentType);
        return made && files.head(bucket, key);
      });
    },
  };
}
