import { copyFile, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openPostgres } from './postgres.ts';
import { applySchemaFiles } from './schemaFiles.ts';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'schema-'));
  await mkdir(join(folder, 'schema'));
  await copyFile(join(import.meta.dirname, '../../schema/000-hosted-base.sql'), join(folder, 'schema/000.sql'));
});
afterAll(() => rm(folder, { recursive: true, force: true }));

test('a file is applied whole and once, also after a first start that was cut short', async () => {
  await mkdir(join(folder, 'data.new/half-made'), { recursive: true });
  const write = (name: string, text: string) => writeFile(join(folder, 'schema', name), text);
  await write('100.sql', 'create table notes (text text); insert into notes values ($$one$$);');
  await write('200.sql', 'insert into notes values ($$two$$); select nonsense;');
  const first = await openPostgres(join(folder, 'data'));
  await expect(applySchemaFiles(first, join(folder, 'schema'))).rejects.toThrow('200.sql cannot be applied');
  expect(await first.sql('select text from notes')).toEqual([{ text: 'one' }]);
  await first.close();

  await write('200.sql', 'insert into notes values ($$three$$);');
  const second = await openPostgres(join(folder, 'data'));
  await applySchemaFiles(second, join(folder, 'schema'));
  await applySchemaFiles(second, join(folder, 'schema'));
  expect(await second.sql('select text from notes')).toEqual([{ text: 'one' }, { text: 'three' }]);
  await second.close();
}, 60_000);
