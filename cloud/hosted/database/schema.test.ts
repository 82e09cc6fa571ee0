import { copyFile, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openEmbeddedPostgres } from './embeddedPostgres.ts';
import { applySchema, readSchema } from './schema.ts';

let folder: string;
const write = (name: string, text: string) => writeFile(join(folder, name), text);
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'schema-'));
  for (const part of ['tables', 'procedures']) await mkdir(join(folder, part));
  await copyFile(join(import.meta.dirname, '../../schema/tables/000-hosted-base.sql'), join(folder, 'tables/000.sql'));
});
afterAll(() => rm(folder, { recursive: true, force: true }));

test('applies each table file once and keeps its rows, but updates procedures after every change', async () => {
  await mkdir(join(folder, 'data.new/half-made'), { recursive: true }); // an interrupted first start
  const database = await openEmbeddedPostgres(join(folder, 'data'));
  const update = async () => applySchema(database, await readSchema(folder));
  const greet = async () => (await database.sql<{ greet: string }>('select greet()'))[0]?.greet;
  const greeting = (word: string) =>
    `drop function if exists greet; create function greet() returns text language sql as $$ select '${word} ' || count(*) from notes $$;`;

  await write('tables/100.sql', 'create table notes (text text); insert into notes values ($$one$$);');
  await write('procedures/100.sql', greeting('hello'));
  await update();
  await update();
  expect(await greet()).toBe('hello 1');

  await write('procedures/100.sql', greeting('good day'));
  await write('tables/200.sql', 'insert into notes values ($$two$$); select nonsense;');
  await expect(update()).rejects.toThrow('200.sql cannot be applied');
  expect(await greet(), 'nothing of a broken file stays').toBe('hello 1');
  await write('tables/200.sql', 'insert into notes values ($$two$$);');
  await update();
  expect(await greet()).toBe('good day 2');

  await write('procedures/100.sql', greeting('hello'));
  await update();
  expect(await greet(), 'back to a former version').toBe('hello 2');
  await database.close();
});
