import { readFileSync } from 'node:fs';
import { glob } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { z } from 'zod';

type Shape = Record<string, z.ZodType>;

const shapes = vi.hoisted(() => [] as { file: string; shape: Shape }[]);
const loading = vi.hoisted(() => ({ file: '' }));

/** Records the fields of every object schema that a module creates. */
vi.mock('zod', async (importActual) => {
  const actual = await importActual<typeof import('zod')>();
  const recorded =
    (create: (shape: Shape, ...more: never[]) => unknown) =>
    (shape: Shape, ...more: never[]) => {
      shapes.push({ file: loading.file, shape });
      return create(shape, ...more);
    };
  const { object, strictObject, looseObject } = actual.z;
  const recording = { object, strictObject, looseObject } as unknown as Record<string, never>;
  return {
    ...actual,
    z: {
      ...actual.z,
      ...Object.fromEntries(Object.entries(recording).map(([name, create]) => [name, recorded(create)])),
    },
  };
});

/**
 * In the installed version of zod, a field with `z.unknown()` accepts every value, also undefined, but refuses the whole
 * answer if a server leaves the field out.
 */
test('accepts answers without the fields that may have any value', async () => {
  const root = join(import.meta.dirname, '../../..');
  for await (const file of glob('src/{main,shared}/**/*.ts', { cwd: root })) {
    if (/(?:\.test|\/test[A-Z]\w*)\.ts$/.test(file) || !readFileSync(join(root, file), 'utf8').includes("from 'zod'"))
      continue;
    loading.file = file;
    await import(/* @vite-ignore */ join(root, file));
  }
  const refused = shapes.flatMap(({ file, shape }) =>
    Object.entries(shape)
      .filter(([, field]) => field._zod.optin === undefined && acceptsAnything(field))
      .map(([name]) => `${file}: ${name}`),
  );
  expect(shapes.length).toBeGreaterThan(300);
  expect([...new Set(refused)]).toEqual([]);
});

function acceptsAnything({ _zod: { def } }: z.core.$ZodType): boolean {
  const { type, in: source } = def as z.core.$ZodPipeDef;
  return type === 'pipe' ? acceptsAnything(source) : ['unknown', 'any'].includes(type);
}
