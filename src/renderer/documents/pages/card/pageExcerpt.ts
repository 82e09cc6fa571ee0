/** Loads the first lines of a page for its card. */
import { type ExcerptLine, excerptOf } from '../../../../shared/pages/pageExcerpt.ts';
import { createPromiseCache, invokeMain } from '../../../bridge/index.ts';

const MOST_EXCERPTS = 200;

const excerpts = createPromiseCache<readonly ExcerptLine[]>({ maxEntries: MOST_EXCERPTS });

export function readExcerpt({
  id,
  revision,
}: {
  id: string;
  revision: number;
}): Promise<readonly ExcerptLine[] | null> {
  return excerpts.resolve(`${id} ${revision}`, async () => {
    const answer = await invokeMain('pages:get', { pageId: id });
    return answer.success && answer.page ? excerptOf(answer.page.content) : null;
  });
}
