import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { MAX_PUBLIC_BOARD_LINK_GUESTS } from '../../../src/shared/channels/publicBoardLink.ts';
import {
  DAYS_IN_TRASH,
  MAX_BOARD_NAME_LENGTH,
  MAX_BOARDS_PER_PROJECT,
  MAX_DISPLAY_NAME_LENGTH,
  MAX_DOCUMENT_TITLE_LENGTH,
  MAX_FOLDER_NAME_LENGTH,
  MAX_SHEET_BYTES,
  MAX_TEAM_NAME_LENGTH,
} from '../../../src/shared/limits.ts';
import { ESTIMATE_SEAL_MAX_CHARS } from '../../../src/shared/pages/pageEstimateContract.ts';

const SCHEMA = join(import.meta.dirname, '../../schema');
const sql = readdirSync(SCHEMA, { recursive: true, encoding: 'utf8' })
  .filter((name) => name.endsWith('.sql'))
  .map((name) => readFileSync(join(SCHEMA, name), 'utf8'))
  .join('\n');

it.each<[string, number, RegExp]>([
  ['days in the trash', DAYS_IN_TRASH, /(?:deleted_at|purge_after)\b.*interval '(\d+) days'/g],
  ['boards of a project', MAX_BOARDS_PER_PROJECT, /count\(\*\) >= (\d+) from board_canvases/g],
  ['boards of a project, as the refusal says', MAX_BOARDS_PER_PROJECT, /'board_canvas_limit', '\{"limit": (\d+)\}'/g],
  ['names of boards', MAX_BOARD_NAME_LENGTH, /char_length\(trim\(p_name\)\) > (\d+)/g],
  ['names of folders', MAX_FOLDER_NAME_LENGTH, /char_length\(p_name\) > (\d+)/g],
  [
    'names of teams',
    MAX_TEAM_NAME_LENGTH,
    /^create table organizations [^;]*?char_length\(name\) between 1 and (\d+)/gm,
  ],
  [
    'names of people',
    MAX_DISPLAY_NAME_LENGTH,
    /display_name text check \(char_length\(display_name\) between 1 and (\d+)/g,
  ],
  ['titles of documents', MAX_DOCUMENT_TITLE_LENGTH, /char_length\(title\) between 1 and (\d+)/g],
  ['guests of a link', MAX_PUBLIC_BOARD_LINK_GUESTS, /max_guests between 1 and (\d+)/g],
  ['seal of a company', ESTIMATE_SEAL_MAX_CHARS, /char_length\(seal_image\) <= (\d+)/g],
  ['size of a sheet', MAX_SHEET_BYTES, /snapshot_bytes\(p_snapshot\) > ([\d* ]+\d)/g],
])('the database has the same limit as the program: %s', (_what, limit, pattern) => {
  const inDatabase = [...sql.matchAll(pattern)].map(([, number = '']) =>
    number.split('*').reduce((product, factor) => product * Number(factor), 1),
  );
  expect(new Set(inDatabase)).toEqual(new Set([limit]));
});
