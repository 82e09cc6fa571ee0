import { afterAll, beforeAll, expect, test } from 'vitest';
import { MAX_PUBLIC_BOARD_LINK_GUESTS } from '../../src/shared/channels/publicBoardLink.ts';
import * as limits from '../../src/shared/limits.ts';
import { startForTest } from './testing.ts';

let cloud: Awaited<ReturnType<typeof startForTest>>;
beforeAll(async () => {
  cloud = await startForTest();
});
afterAll(() => cloud.stop());

/** If only the program's limit is raised, people who use it get an internal error. */
test.each([
  ['api.board_links', `max_guests <= ${MAX_PUBLIC_BOARD_LINK_GUESTS}`],
  ['public.profiles', `char_length(display_name) <= ${limits.MAX_DISPLAY_NAME_LENGTH}`],
  ['public.organizations', `char_length(name) <= ${limits.MAX_TEAM_NAME_LENGTH}`],
  ['api.sheets', `char_length(title) <= ${limits.MAX_DOCUMENT_TITLE_LENGTH}`],
  ['api.office_files', `char_length(title) <= ${limits.MAX_DOCUMENT_TITLE_LENGTH}`],
  ['internal.create_folder', `char_length(p_name) > ${limits.MAX_FOLDER_NAME_LENGTH}`],
  ['internal.canvas_name', `char_length(trim(p_name)) > ${limits.MAX_BOARD_NAME_LENGTH}`],
  ['internal.is_full', `count(*) >= ${limits.MAX_BOARDS_PER_PROJECT}`],
  ['internal.snapshot_refusal', `> ${limits.MAX_SHEET_BYTES / 1024 ** 2} * 1024 * 1024`],
  ['internal.trash_board', `interval '${limits.DAYS_IN_TRASH} days'`],
  ['internal.is_restorable', `interval '${limits.DAYS_IN_TRASH} days'`],
])('%s has the limit of the program: %s', async (name, rule) => {
  const [{ definition } = { definition: '' }] = await cloud.backEnd.database.sql<{ definition: string }>(
    `select concat(
       (select string_agg(pg_get_constraintdef(oid), ' ') from pg_constraint where conrelid = to_regclass($1)),
       (select string_agg(prosrc, ' ') from pg_proc where pronamespace::regnamespace::text || '.' || proname = $1)
     ) as definition`,
    [name],
  );
  expect(definition).toContain(rule);
});
