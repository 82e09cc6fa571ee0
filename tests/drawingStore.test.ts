/** Drawing documents through the channels of the real program: saved, imported into, killed and opened again. */
import { chmod, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type LocalCloud, type Program, signUp, startLocalCloud, startProgram } from './support/program.ts';

const documentSpace = { kind: 'personal' };
const overlay = (text: string) => ({ schemaVersion: 1, objects: [{ type: 'i-text', text, left: 5, top: 5 }] });

const programs: Program[] = [];
let cloud: LocalCloud;
let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'tarvexbrd-drawing-'));
  await chmod(folder, 0o755);
  cloud = await startLocalCloud();
});
afterAll(async () => {
  for (const program of programs) await program.kill();
  await cloud?.stop();
  await rm(folder, { recursive: true });
});

async function start(profile?: string): Promise<Program> {
  const program = await startProgram({ cloud, ...(profile && { profile }) });
  programs.push(program);
  await program.page('main');
  return program;
}

test('a slide outlives a kill, and windows show its preview', async () => {
  const program = await start();
  await signUp(program, { email: 'slides@example.com', password: 'correct horse 1' });
  const plan = await sharp({ create: { width: 1600, height: 900, channels: 3, background: '#a9794b' } })
    .png()
    .toBuffer();
  const previewDataUrl = `data:image/png;base64,${plan.toString('base64')}`;
  const created = await program.invoke('drawing-document:create', { documentSpace, title: '평면도', previewDataUrl });
  if (!created.ok) throw new Error(created.error);
  const { id, previewUrl } = created.document;

  const page = await program.page('main');
  const width = await page.evaluate(async (address) => {
    const image = new Image();
    image.src = address;
    await image.decode();
    return image.naturalWidth;
  }, previewUrl ?? '');
  expect(width).toBe(512);

  const file = join(folder, 'stamp.png');
  await writeFile(file, plan);
  program.dialogs.answer('open', []);
  const media = { documentSpace, id, expectedRevision: 1 };
  expect(await program.invoke('drawing-document:import-overlay-media', media)).toEqual({ ok: true, canceled: true });
  program.dialogs.answer('open', [file]);
  const imported = await program.invoke('drawing-document:import-overlay-media', media);
  if (!imported.ok || !('media' in imported)) throw new Error('The picture was not imported.');
  const image = { type: 'sorn-drawing-image', sornDrawingMediaId: imported.media.id };
  const saved = await program.invoke('drawing-document:save', {
    documentSpace,
    id,
    expectedRevision: 2,
    expectedPageRevision: 1,
    overlayJson: { ...overlay('거실'), objects: [image, ...overlay('거실').objects] },
  });
  expect(saved).toMatchObject({ ok: true, document: { revision: 3, pageRevision: 2 } });
  await program.kill();

  const next = await start(program.profile);
  const loaded = await next.invoke('drawing-document:load', { documentSpace, id });
  expect(loaded).toMatchObject({
    ok: true,
    document: { title: '평면도', revision: 3, recovered: false, overlayJson: { objects: [image, { text: '거실' }] } },
  });
  const read = await next.invoke('drawing-document:read-overlay-media', {
    documentSpace,
    id,
    mediaId: imported.media.id,
  });
  expect(read).toMatchObject({ ok: true, media: imported.media });
  const removed = await next.invoke('drawing-document:delete', { documentSpace, id });
  expect(removed).toMatchObject({ ok: true, deleted: true });
  expect(await next.invoke('drawing-document:list', { documentSpace })).toEqual({ ok: true, documents: [] });
});
