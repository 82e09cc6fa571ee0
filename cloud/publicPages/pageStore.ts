/** Reads published tours from the database for the public pages. */
import { z } from 'zod';
import type { Cloud } from '../contract.ts';

export interface PublicPage {
  id: string;
  slug: string;
  title: string;
  paused: boolean;
  expires_at: Date;
  report_code: string | null;
  /** Number of visits by day. */
  visits: Record<string, number>;
  /** Null if the content was deleted. */
  generation_id: string | null;
}

export interface PageFile {
  key: string;
  size: number;
  contentType: string;
  sha256: string;
}

const CONFIG = z.record(z.string(), z.unknown());
const CONFIGS_IN_MEMORY = 20;
/** In UTC, visits until nine in the morning would count for the day before. Formats dates as 2026-03-05. */
export const KOREAN_DAY = new Intl.DateTimeFormat('sv', { timeZone: 'Asia/Seoul' });

export function createPageStore({ database, objects, buckets, now }: Cloud) {
  /** Cached, because generations never change. */
  const configs = new Map<string, Record<string, unknown>>();

  async function findFile(generationId: string, path: string): Promise<PageFile | null> {
    const [file] = await database.sql<{ object_key: string }>(
      'select object_key from api.vr_generation_files where generation_id = $1 and path = $2',
      [generationId, path],
    );
    const stored = file ? await objects.head(buckets.vr, file.object_key) : null;
    return stored && { ...stored, key: stored.key };
  }

  return {
    async findPage(slug: string): Promise<PublicPage | null> {
      const [page] = await database.sql<PublicPage>(
        `select p.*, g.id as generation_id from api.vr_publications p
           left join api.vr_generations g on g.publication_id = p.id and g.replaced_at is null where p.slug = $1`,
        [slug],
      );
      return page ?? null;
    },

    /** Also returns true for a recently replaced generation, because visitors may still have it open. */
    async hasGeneration({ id }: PublicPage, generationId: string): Promise<boolean> {
      const [found] = await database.sql(
        'select 1 from api.vr_generations where id::text = $1 and publication_id = $2',
        [generationId, id],
      );
      return found !== undefined;
    },

    findFile,

    read({ key }: PageFile, range?: { start: number; end: number }): AsyncIterable<Uint8Array> {
      return objects.stream(buckets.vr, key, range);
    },

    async readConfig(generationId: string): Promise<Record<string, unknown>> {
      const known = configs.get(generationId);
      if (known) return known;
      const file = await findFile(generationId, 'config.json');
      const bytes = file && (await objects.read(buckets.vr, file.key));
      const config = CONFIG.parse(bytes ? JSON.parse(Buffer.from(bytes).toString('utf8')) : {});
      configs.set(generationId, config);
      if (configs.size > CONFIGS_IN_MEMORY) configs.delete(configs.keys().next().value ?? '');
      return config;
    },

    async countVisit({ id }: PublicPage): Promise<void> {
      const day = KOREAN_DAY.format(now());
      await database.sql(
        `update api.vr_publications
           set visits = visits || jsonb_build_object($2::text, coalesce((visits->>$2)::int, 0) + 1) where id = $1`,
        [id, day],
      );
    },
  };
}
